#include <gmock/gmock.h>

#include <functional>

#include "vantrel/adjustments/AdjustmentsModel.h"
#include "vantrel/adjustments/ViewGeometry.h"

namespace vantrel {

namespace {

ViewGeometry with_crop(const std::function<void(CropParameters&)>& change) {
    ViewGeometry geometry;
    change(geometry.crop);
    return geometry;
}

}  // namespace

TEST(ViewGeometry, finds_the_largest_crop_box) {
    const struct {
        const char* name;
        std::function<void(CropParameters&)> change;
        int orientation;
        double half_width;
        double half_height;
    } cases[] = {
        {"no crop", [](auto&) {}, 1, 3000, 2000},
        {"portrait", [](auto&) {}, 6, 2000, 3000},
        {"unknown orientation", [](auto&) {}, 0, 3000, 2000},
        {"rotated", [](auto& crop) { crop.rotation = 0.1; }, 1, 2620.65, 1747.10},
        {"rotated the other way", [](auto& crop) { crop.rotation = -0.1; }, 1, 2620.65, 1747.10},
        {"moved", [](auto& crop) { crop.translate_x = 0.1, crop.translate_y = 0.2; }, 1, 1800, 1200},
        {"moved as far as it goes", [](auto& crop) { crop.translate_x = 0.7, crop.translate_y = -0.9; }, 1, 300, 200},
        {"square", [](auto& crop) { crop.aspect_ratio = 1; }, 1, 2000, 2000},
        {"turned", [](auto& crop) { crop.aspect_ratio = -2; }, 1, 1333.33, 2000},
        {"cropped in", [](auto& crop) { crop.crop_scale = 2; }, 1, 1500, 1000},
        {"never beyond the photo", [](auto& crop) { crop.crop_scale = 0.5; }, 1, 3000, 2000},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const ResolvedOutputSize resolved{with_crop(c.change), 6000, 4000, 0, c.orientation, 0, 0};
        EXPECT_NEAR(resolved.crop_box.x_max, c.half_width, 0.01);
        EXPECT_NEAR(resolved.crop_box.y_max, c.half_height, 0.01);
        EXPECT_EQ(resolved.crop_box.x_min, -resolved.crop_box.x_max);
        EXPECT_EQ(resolved.crop_box.y_min, -resolved.crop_box.y_max);
    }
}

TEST(ViewGeometry, scales_to_the_level_of_detail_and_the_limit) {
    const ResolvedOutputSize half{{}, 6000, 4000, 1, 1, 1000, 0};
    EXPECT_EQ(half.zoom, 0.5);
    EXPECT_EQ(half.cropped_size, Eigen::Vector2f(3000, 2000));
    EXPECT_FLOAT_EQ(half.fit_factor, 1.0F / 3);
    EXPECT_FLOAT_EQ(half.output_size.y(), 2000.0F / 3);

    const ResolvedOutputSize odd{{}, 6001, 4001, 3, 1, 0, 0};
    EXPECT_FLOAT_EQ(static_cast<float>(odd.zoom), 750.0F / 6001);

    ViewGeometry zoomed;
    zoomed.zoom = 2;
    EXPECT_EQ((ResolvedOutputSize{zoomed, 6000, 4000, 3, 1, 0, 0}.zoom), 2);
}

TEST(ViewGeometry, turns_the_photo_by_its_orientation) {
    // Where the stored photo's top left corner goes: EXIF 2.32, orientation tag. y grows downwards.
    const struct {
        int orientation;
        Eigen::Vector2d top_left;
    } cases[] = {{1, {-3, -2}}, {2, {3, -2}}, {3, {3, 2}}, {4, {-3, 2}},
                 {5, {-2, -3}}, {6, {2, -3}}, {7, {2, 3}}, {8, {-2, 3}}};
    for (const auto& c : cases) {
        const ResolvedOutputSize resolved{{}, 6, 4, 0, c.orientation, 0, 0};
        const Eigen::Vector4d mapped = resolved.orientation_matrix * Eigen::Vector4d{-1, -1, 0, 1};
        EXPECT_EQ(mapped.head<2>(), c.top_left) << c.orientation;
    }
}

TEST(ViewGeometry, finds_the_visible_part_of_the_photo) {
    ViewGeometry panned;
    panned.zoom = 2;
    panned.pan_x = 3000;
    const Box right_half = visible_source_box(ResolvedOutputSize{panned, 6000, 4000, 0, 1, 0, 0}, 6000, 16000);
    EXPECT_NEAR(right_half.x_min, 0, 1e-12);
    EXPECT_NEAR(right_half.x_max, 1, 1e-12);
    EXPECT_EQ(right_half.y_min, -1);
    EXPECT_EQ(right_half.y_max, 1);
}

TEST(ViewGeometry, steps_onto_texels_only_where_each_pixel_shows_one) {
    const auto turned = [](double angle) { return with_crop([=](auto& crop) { crop.rotation = angle; }); };
    const auto moved = [](double share) { return with_crop([=](auto& crop) { crop.translate_x = share; }); };
    const auto zoomed = [](double zoom) {
        ViewGeometry geometry;
        geometry.zoom = zoom;
        return geometry;
    };
    const struct {
        const char* name;
        ViewGeometry geometry;
        int view_width;
        int level;
        std::optional<double> step;
    } cases[] = {
        {"at full size", {}, 6000, 0, 0},
        {"with its centre on a pixel's", {}, 5001, 0, 0.5},
        {"at half size", {}, 3000, 1, 0},
        {"moved by 0.3 pixels", moved(0.3 / 6000), 6000, 0, 0.3},
        {"turned by a pixel", turned(1.0 / 6000), 6000, 0, {}},
        {"skewed by a pixel", with_crop([](auto& crop) { crop.skew_y = 1.0 / 6000; }), 6000, 0, {}},
        {"bent by a pixel", with_crop([](auto& crop) { crop.perspective_x = 1.0 / 3000; }), 6000, 0, {}},
        {"enlarged by a pixel", zoomed(6001.0 / 6000), 6000, 0, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        for (const int orientation : {1, 3, 6}) {
            const ResolvedOutputSize geometry{c.geometry, 6000, 4000, c.level, orientation, 0, 0};
            const auto step =
                step_onto_texels(geometry, {c.view_width, c.view_width}, Eigen::Vector2d{6000, 4000} / (1 << c.level));
            ASSERT_EQ(step.has_value(), c.step.has_value());
            // In a turned photo the step may be another, since other sides of photo and view meet.
            if (step && orientation == 1) {
                EXPECT_NEAR(step->x(), *c.step, 1e-6);
            }
        }
    }
}

TEST(FrameOutput, a_size_limit_shrinks_the_picture_and_not_the_crop) {
    FrameOutput frame;
    frame.photo.orientation = 6;
    frame.target_width = 500;
    EXPECT_TRUE(resolve_output_size(frame, AdjustmentsModel{}, 6000, 4000));
    EXPECT_EQ(frame.render_width, 4000U);
    EXPECT_EQ(frame.render_height, 6000U);
    EXPECT_FLOAT_EQ(frame.resolved_fit, 0.125F);
    const Box visible = visible_source_box(frame.geometry, 500, 750);
    EXPECT_NEAR(visible.x_min, -1, 1e-6);
    EXPECT_NEAR(visible.x_max, 1, 1e-6);

    AdjustmentsModel upright;
    upright.orientation.set(1);
    EXPECT_FALSE(resolve_output_size(frame, upright, 6000, 4000));
}

TEST(FrameOutput, never_renders_less_than_a_pixel) {
    FrameOutput frame;
    frame.data_frame_lod_level = 5;
    resolve_output_size(frame, AdjustmentsModel{}, 20, 13);
    EXPECT_EQ(frame.render_width, 1U);
    EXPECT_EQ(frame.render_height, 1U);
}

}  // namespace vantrel
