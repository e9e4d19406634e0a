#include "vantrel/gpu/detail/effects_features.h"

#include <cmath>

#include "vantrel/gpu/grid_use.h"

namespace vantrel::gpu {
namespace {

using pipeline::ShaderValues;

bool is_neutral(const pipeline::RenderParameters& parameters, CurveRow row) {
    const auto& table = parameters.curve_tables[static_cast<std::size_t>(row)];
    const auto neutral_at = [row](float position) {
        if (row == CurveRow::smart_curve) return position;
        return row == CurveRow::hue_saturation || row == CurveRow::hue_lightness ? 1.0F : 0.0F;
    };
    for (std::size_t i = 0; i < table.size(); ++i) {
        const float position = static_cast<float>(i) / static_cast<float>(table.size() - 1);
        if (std::abs(table[i] - neutral_at(position)) > 1e-5F) return false;
    }
    return true;
}

bool are_ones(const Eigen::Vector4f& gains) { return gains.head<3>().isApprox(Eigen::Vector3f::Ones(), 1e-5F); }

bool corrects_lens(const ShaderValues& v) {
    const auto& [distortion, vignetting, fringes, last] = v.u_lenscorr;
    return distortion != Eigen::Vector4f{1, 0, 0, 0} || !vignetting.isZero(0) ||
           fringes != Eigen::Vector4f{1, 0, 0, 1} || !last.head<2>().isZero(0);
}

}  // namespace

bool reads_bilateral_grid(const pipeline::RenderParameters& p) {
    const bool has_contrast = p.contrast != 0 || p.changes_locally(&LocalAdjustment::contrast);
    const bool has_locality = p.contrast_locality > 0 || p.changes_locally(&LocalAdjustment::contrast_locality);
    return (has_contrast && has_locality) || p.hf_texture_boost != 0 ||
           p.changes_locally(&LocalAdjustment::texture_boost) || p.hf_hist_eq > 0 ||
           !is_neutral(p, CurveRow::homomorphic_curve);
}

void switch_off_neutral_curves(ShaderValues& values, const pipeline::RenderParameters& parameters) {
    if (is_neutral(parameters, CurveRow::smart_curve)) values.u_contrast[3] = 0;
    if (is_neutral(parameters, CurveRow::homomorphic_curve)) values.u_exposure_EV[2] = 0;
    if (is_neutral(parameters, CurveRow::hue_hue) && is_neutral(parameters, CurveRow::hue_saturation) &&
        is_neutral(parameters, CurveRow::hue_lightness)) {
        values.u_effect_strengths_0[0] = 0;
    }
}

std::uint32_t needed_features(const ShaderValues& v, const pipeline::RenderParameters& parameters) {
    const bool has_gradients = v.u_effect_strengths_0[2] > 0;
    const auto by_gradients = [&](float LocalAdjustment::*change) {
        return has_gradients && parameters.changes_locally(change);
    };
    const bool has_contrast =
        v.u_effect_strengths_0[1] > 0 && (v.u_contrast[0] != 0 || by_gradients(&LocalAdjustment::contrast));
    const bool has_color_balance =
        !are_ones(v.u_LMS_grad_shadows) || !are_ones(v.u_LMS_grad_midtones) || !are_ones(v.u_LMS_grad_highlights);
    const bool has_grid = v.u_hf[3] > 0;

    const struct {
        EffectsFeature feature;
        bool needed;
    } rows[] = {
        {packed_source, v.u_input_metadata[0] != 0},
        {tone_curves, has_contrast || v.u_contrast[3] > 0},
        {color_changes, has_color_balance || v.u_effects_0[0] != 1 || v.u_effect_strengths_0[0] > 0 ||
                            by_gradients(&LocalAdjustment::saturation)},
        {lens_correction, corrects_lens(v)},
        {sharpening, v.u_sharpen_texture_rect[2] > 0},
        {color_denoising, v.u_denoise_texture_rect[2] > 0},
        {local_tones, has_grid && reads_bilateral_grid(parameters)},
        {quick_denoising, v.u_hf[1] > 0 || by_gradients(&LocalAdjustment::quick_denoise)},
        {gradients, has_gradients},
        {highlights, true},
        {highlight_map, v.u_hlrec_params[2] > 0},
        {debug_views, !v.u_debug_bits.isZero(0)},
    };
    std::uint32_t features = 0;
    for (const auto& row : rows) features |= row.needed ? row.feature : 0U;
    return features;
}

}  // namespace vantrel::gpu
