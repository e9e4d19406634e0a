#include "quillfaren/lens/lens_correction.h"

#include <gmock/gmock.h>

namespace quillfaren {
namespace {

using testing::ElementsAre;
using testing::FloatNear;

LensFunLens make_zoom() {
    LensFunLens lens;
    lens.crop_factor = 1.5F;
    lens.distortion = {{50, 1, {0.9F, 0, 0.1F, 0, 0}}, {20, 1, {0.5F, 0, 0.5F, 0, 0}}, {30, 1, {0.7F, 0, 0.3F, 0, 0}}};
    lens.tca = {{.focal = 20, .valid = 1, .vr = 1.002F}, {.focal = 50, .valid = 1, .vr = 1.005F}};
    return lens;
}

TEST(LensCorrection, lies_between_the_nearest_focal_lengths) {
    const struct {
        float focal, distortion, tca;
    } cases[] = {{20, 0.5F, 1.002F}, {25, 0.4F, 1.0025F}, {30, 0.3F, 1.003F}, {40, 0.2F, 1.004F},
                 {50, 0.1F, 1.005F}, {10, 0.5F, 1.002F},  {99, 0.1F, 1.005F}, {0, 0.5F, 1.002F}};
    for (const auto& c : cases) {
        const auto found = get_lens_correction(make_zoom(), {.focal = c.focal}).parameters;
        EXPECT_NEAR(found.distortion.coefficients[2], c.distortion, 1e-6) << c.focal;
        EXPECT_NEAR(found.tca.coefficients[0], c.tca, 1e-6) << c.focal;
    }
    const auto unmeasured = get_lens_correction({}, {.focal = 50}).parameters;
    EXPECT_THAT(unmeasured.distortion.coefficients, ElementsAre(1, 0, 0, 0, 0));
    EXPECT_THAT(unmeasured.vignetting.coefficients, ElementsAre(0, 0, 0));
    EXPECT_THAT(unmeasured.tca.coefficients, ElementsAre(1, 0, 0, 1, 0, 0));
}

TEST(LensCorrection, takes_the_vignetting_of_the_closest_settings) {
    LensFunLens lens;
    lens.vignetting = {{50, 2, 10, -0.8F, 0, 0}, {50, 8, 10, -0.2F, 0, 0}, {50, 0, 10, -0.4F, 0, 0}};
    const auto k1 = [&](const LensSetting& setting) {
        return get_lens_correction(lens, setting).parameters.vignetting.coefficients[0];
    };
    EXPECT_EQ(k1({50, 2, 10}), -0.8F);
    lens.vignetting.pop_back();
    EXPECT_EQ(k1({50, 8, 10}), -0.2F);
    // The openings are 25 and 6.25 mm wide; at f/3.2, 15.625 mm lies in the middle.
    EXPECT_NEAR(k1({50, 3.2F, 10}), -0.5, 1e-5);
    EXPECT_NEAR(k1({60, 0, 5}), -0.5, 1e-5) << "without an f-number both are as close";
}

TEST(LensCorrection, is_rescaled_to_the_camera) {
    LensCorrection measured{.crop_factor = 1.5F, .parameters = {}};
    measured.parameters.distortion.coefficients = {0.9F, 0, 0.1F, 0, 0};
    measured.parameters.vignetting.coefficients = {-0.5F, 0.25F, -0.125F};
    measured.parameters.tca.coefficients = {1.001F, 0.002F, 0.004F, 0.999F, 0, 0};
    LensFunCamera camera;
    camera.crop_factor = 3;

    const auto lowered = lower_for_camera(measured, &camera);
    EXPECT_EQ(lowered.crop_factor, 3);
    const auto& parameters = lowered.parameters;
    EXPECT_NEAR(parameters.max_valid_r, 1.80277 * 2, 1e-4);
    // 0.9 x + 0.1 x³ / 4, divided by its value at 1.
    EXPECT_THAT(parameters.distortion.coefficients,
                ElementsAre(FloatNear(0.972973F, 1e-5F), 0, FloatNear(0.027027F, 1e-5F), 0, 0));
    EXPECT_THAT(
        parameters.vignetting.coefficients,
        ElementsAre(FloatNear(-0.5F / 13, 1e-6F), FloatNear(0.25F / 169, 1e-6F), FloatNear(-0.125F / 2197, 1e-7F)));
    EXPECT_THAT(parameters.tca.coefficients, ElementsAre(1.001F, 0.001F, 0.001F, 0.999F, 0, 0));

    EXPECT_EQ(lower_for_camera(measured, nullptr).crop_factor, 1.5F);
    measured.crop_factor = 0;
    measured.parameters.distortion.coefficients = {0, 0, 0, 0, 0};
    EXPECT_THAT(lower_for_camera(measured, &camera).parameters.distortion.coefficients, ElementsAre(1, 0, 0, 0, 0));
}

}  // namespace
}  // namespace quillfaren
