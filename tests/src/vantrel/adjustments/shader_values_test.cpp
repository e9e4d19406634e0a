#include "vantrel/adjustments/shader_values.h"

#include <gmock/gmock.h>

#include <array>
#include <cmath>

#include "color/colorimetry.h"
#include "vantrel/adjustments/AdjustmentsModel.h"

namespace vantrel::pipeline {

namespace {

ShaderValues values_of(const RenderParameters& parameters, const RenderInputs& inputs = {}) {
    return compute_shader_values(parameters, inputs, ResolvedOutputSize{{}, 6000, 4000, 0, 1, 0, 0});
}

template <typename Matrix>
void expect_near(const Matrix& actual, const Matrix& expected, float tolerance = 1e-5F) {
    EXPECT_LT((actual - expected).cwiseAbs().maxCoeff(), tolerance) << actual << "\nexpected\n" << expected;
}

RenderParameters strong_edit() {
    RenderParameters p;
    p.source_white_xy = {0.45, 0.41};
    p.base_exposure = 2;
    p.white_level = 0.5F;
    p.contrast = 1;
    p.saturation = 0.5F;
    p.bezier = {2, 0.5F, 2, 0.5F};
    p.color_balance_shadows = p.color_balance_midtones = p.color_balance_highlights = {1, 0.3F, -0.2F};
    p.hf_texture_boost = p.hf_denoise = p.hf_hist_eq = 1;
    p.sharpening_radius = p.sharpening_strength = p.color_denoise_radius = p.color_denoise_strength = 1;
    p.primary_red_hue = p.primary_green_sat = p.primary_blue_hue = 0.3F;
    p.local_adjustment_count = 1;
    return p;
}

}  // namespace

TEST(ShaderValues, an_unchanged_edit_is_neutral) {
    RenderParameters p;
    AdjustmentsModel{}.fill_render_parameters(p);
    const ShaderValues v = values_of(p);
    expect_near(v.u_LMS_gains, {1, 1, 1, 0});
    for (const auto& gains : {v.u_LMS_grad_shadows, v.u_LMS_grad_midtones, v.u_LMS_grad_highlights}) {
        expect_near(gains, {1, 1, 1, 0});
    }
    expect_near<Eigen::Matrix3f>(v.u_color_effect, Eigen::Matrix3f::Identity());
    EXPECT_EQ(v.u_exposure_EV[0], 1);
    EXPECT_EQ(v.u_effects_0, Eigen::Vector4f(1, 1, 1, 0));
    EXPECT_EQ(v.u_bezier, Eigen::Vector4f(1, 0.25F, 1, 0.25F));
    EXPECT_EQ(v.u_hf, Eigen::Vector4f(0, 0, 0, 0));
    EXPECT_EQ(v.u_effect_strengths_0, Eigen::Vector4f(1, 1, 0, 0));
    EXPECT_NEAR(v.u_contrast[2], -1.3863, 1e-4);
    EXPECT_EQ(v.u_lenscorr[0], Eigen::Vector4f(1, 0, 0, 0));
    EXPECT_EQ(v.u_lenscorr[1], Eigen::Vector4f(0, 0, 0, 0));
    EXPECT_EQ(v.u_lenscorr[2], Eigen::Vector4f(1, 0, 0, 1));
    EXPECT_EQ(v.u_lenscorr[3], Eigen::Vector4f(0, 0, 0, 1));

    const auto curves = curves_texture_content(p);
    for (std::size_t i = 0; i < 256; ++i) {
        const float x = static_cast<float>(i) / 255;
        const float expected[] = {x, x, 0, 0, 1, 1, 0, 0, 0, 0};
        for (std::size_t row = 0; row < 10; ++row) ASSERT_NEAR(curves[row * 256 + i], expected[row], 1e-6) << row;
    }
}

TEST(ShaderValues, a_mix_of_zero_shows_the_photo_without_its_edit) {
    RenderParameters p = strong_edit();
    p.group_mix.set_all(0);
    const ShaderValues v = values_of(p);
    EXPECT_EQ(v.u_LMS_gains, Eigen::Vector4f(1, 1, 1, 1));
    EXPECT_EQ(v.u_LMS_grad_shadows, Eigen::Vector4f(1, 1, 1, 0));
    EXPECT_EQ(v.u_bezier, Eigen::Vector4f(1, 0.25F, 1, 0.25F));
    EXPECT_EQ(v.u_effects_0, Eigen::Vector4f(1, 0, 1, 0));
    EXPECT_EQ(v.u_exposure_EV[0], 1);
    EXPECT_EQ(v.u_hf, Eigen::Vector4f(0, 0, 0, 0));
    EXPECT_EQ(v.u_sharpening, Eigen::Vector4f(0, 0, 0, 0));
    EXPECT_EQ(v.u_effect_strengths_0, Eigen::Vector4f(0, 0, 0, 0));
    expect_near<Eigen::Matrix3f>(v.u_color_effect, Eigen::Matrix3f::Identity());
}

TEST(ShaderValues, each_group_fades_its_own_values) {
    const RenderParameters full = strong_edit();
    const ShaderValues with = values_of(full);
    const auto changed_by = [&](MixGroup group) {
        RenderParameters p = full;
        p.group_mix[group].set(0);
        const ShaderValues v = values_of(p);
        std::string changed;
        if (v.u_sharpening != with.u_sharpening) changed += "detail ";
        if (v.u_exposure_EV[0] != with.u_exposure_EV[0] && v.u_effects_0[2] != with.u_effects_0[2])
            changed += "exposure ";
        if (v.u_LMS_gains != with.u_LMS_gains) changed += "white_balance ";
        if (v.u_LMS_grad_midtones != with.u_LMS_grad_midtones) changed += "color_balance ";
        if (v.u_effect_strengths_0[1] != with.u_effect_strengths_0[1]) changed += "contrast ";
        if (v.u_contrast[3] != with.u_contrast[3]) changed += "contrast_curve ";
        if (v.u_exposure_EV[2] != with.u_exposure_EV[2]) changed += "homomorphic_curve ";
        if (v.u_color_effect != with.u_color_effect) changed += "primary_calibration ";
        if (v.u_effects_0[0] != with.u_effects_0[0]) changed += "saturation ";
        if (v.u_hf != with.u_hf) changed += "homomorphic_filter ";
        if (v.u_effect_strengths_0[0] != with.u_effect_strengths_0[0]) changed += "hue_curves ";
        if (v.u_effect_strengths_0[2] != with.u_effect_strengths_0[2]) changed += "local_adjustments ";
        return changed;
    };
    EXPECT_EQ(changed_by(MixGroup::detail), "detail ");
    EXPECT_EQ(changed_by(MixGroup::exposure), "exposure ");
    EXPECT_EQ(changed_by(MixGroup::white_balance), "white_balance ");
    EXPECT_EQ(changed_by(MixGroup::color_balance), "color_balance ");
    EXPECT_EQ(changed_by(MixGroup::contrast), "contrast ");
    EXPECT_EQ(changed_by(MixGroup::contrast_curve), "contrast_curve ");
    EXPECT_EQ(changed_by(MixGroup::homomorphic_curve), "homomorphic_curve ");
    EXPECT_EQ(changed_by(MixGroup::primary_calibration), "primary_calibration ");
    EXPECT_EQ(changed_by(MixGroup::saturation), "saturation ");
    EXPECT_EQ(changed_by(MixGroup::homomorphic_filter), "homomorphic_filter ");
    EXPECT_EQ(changed_by(MixGroup::hue_curves), "hue_curves ");
    EXPECT_EQ(changed_by(MixGroup::local_adjustments), "local_adjustments ");
}

TEST(ShaderValues, white_balance_makes_the_light_white) {
    RenderParameters p;
    p.source_white_xy = {0.45, 0.41};
    p.destination_white_xy = color::whiteD65xy();
    for (p.cone_domain = 0; p.cone_domain < 5; ++p.cone_domain) {
        const ShaderValues v = values_of(p);
        const Eigen::Vector3f light = color::xyToXYZ(p.source_white_xy, 1).cast<float>();
        const Eigen::Vector3f balanced = v.u_LMS_to_XYZ * v.u_LMS_gains.head<3>().cwiseProduct(v.u_XYZ_to_LMS * light);
        expect_near<Eigen::Vector3f>(balanced, color::whiteD65XYZ().cast<float>());
    }
}

TEST(ShaderValues, passes_on_what_the_render_knows) {
    RenderParameters p;
    p.sharpening_strength = 1;
    p.gpu_memory_format = 2;
    const ShaderValues v = values_of(
        p, {.debug_bits = (1U << 24) + 5, .photo_width = 6000, .photo_height = 4000, .source_texture_0_width = 1500});
    EXPECT_EQ(v.u_debug_bits, Eigen::Vector4f(5, 1, 0, 0));
    EXPECT_EQ(v.u_input_metadata, Eigen::Vector4f(2, 0, 6000, 4000));
    EXPECT_EQ(v.u_sharpening[1], 0.25F);
    EXPECT_EQ(v.u_crop, Eigen::Vector4f(-3000, -2000, 3000, 2000));
}

TEST(ShaderValues, stays_finite_for_impossible_whites) {
    RenderParameters p;
    for (const Eigen::Vector2d& white : {Eigen::Vector2d{0, 0}, {0.7, 0.001}, {0, 1}}) {
        p.source_white_xy = white;
        const ShaderValues v = values_of(p);
        EXPECT_TRUE(v.u_LMS_gains.allFinite() && v.u_RAW_wb_coef.allFinite()) << white;
        EXPECT_GT(v.u_LMS_gains.minCoeff(), -1e-9F) << white;
    }
}

TEST(GroupMix, holds_values_to_each_records_range) {
    GroupMix mix;
    mix[MixGroup::contrast].min = 0.2F;
    mix[MixGroup::contrast].max = 0.8F;
    for (const auto& [wanted, expected, narrowed] :
         {std::array{0.5F, 0.5F, 0.5F}, {-1.0F, 0.0F, 0.2F}, {2.0F, 1.0F, 0.8F}, {NAN, 1.0F, 0.8F}}) {
        mix.set_all(wanted);
        EXPECT_EQ(mix[MixGroup::detail].value, expected);
        EXPECT_EQ(mix[MixGroup::contrast].value, narrowed);
    }
}

}  // namespace vantrel::pipeline
