#include "vantrel/gpu/detail/EffectsUniforms.h"

#include <span>

namespace vantrel::gpu {
namespace {

using pipeline::ShaderValues;

template <typename Value>
struct Row {
    const char* name;
    Value ShaderValues::*value;
};

constexpr Row<Eigen::Vector4f> vector_rows[] = {
    {"u_debug_bits", &ShaderValues::u_debug_bits},
    {"u_input_metadata", &ShaderValues::u_input_metadata},
    {"u_exposure_EV", &ShaderValues::u_exposure_EV},
    {"u_hlrec_params", &ShaderValues::u_hlrec_params},
    {"u_hlrec_color", &ShaderValues::u_hlrec_color},
    {"u_contrast", &ShaderValues::u_contrast},
    {"u_bezier", &ShaderValues::u_bezier},
    {"u_effects_0", &ShaderValues::u_effects_0},
    {"u_hf", &ShaderValues::u_hf},
    {"u_effect_strengths_0", &ShaderValues::u_effect_strengths_0},
    {"u_sharpening", &ShaderValues::u_sharpening},
    {"u_sharpen_texture_rect", &ShaderValues::u_sharpen_texture_rect},
    {"u_denoise_texture_rect", &ShaderValues::u_denoise_texture_rect},
    {"u_LMS_gains", &ShaderValues::u_LMS_gains},
    {"u_RAW_lum_coef", &ShaderValues::u_RAW_lum_coef},
    {"u_RAW_wb_coef", &ShaderValues::u_RAW_wb_coef},
    {"u_whitepoint_xy_src_dst", &ShaderValues::u_whitepoint_xy_src_dst},
    {"u_LMS_grad_shadows", &ShaderValues::u_LMS_grad_shadows},
    {"u_LMS_grad_midtones", &ShaderValues::u_LMS_grad_midtones},
    {"u_LMS_grad_highlights", &ShaderValues::u_LMS_grad_highlights},
    {"u_bilateral_grid_sample_correction_factor", &ShaderValues::u_bilateral_grid_sample_correction_factor},
    {"u_crop", &ShaderValues::u_crop},
    {"u_crop_info", &ShaderValues::u_crop_info},
    {"u_step_onto_texels", &ShaderValues::u_step_onto_texels},
};

constexpr Row<Eigen::Matrix3f> matrix_rows[] = {
    {"u_source_to_XYZ", &ShaderValues::u_source_to_XYZ}, {"u_XYZ_to_source", &ShaderValues::u_XYZ_to_source},
    {"u_XYZ_to_screen", &ShaderValues::u_XYZ_to_screen}, {"u_XYZ_to_LMS", &ShaderValues::u_XYZ_to_LMS},
    {"u_LMS_to_XYZ", &ShaderValues::u_LMS_to_XYZ},       {"u_amcRGB_to_XYZ", &ShaderValues::u_amcRGB_to_XYZ},
    {"u_XYZ_to_amcRGB", &ShaderValues::u_XYZ_to_amcRGB}, {"u_color_effect", &ShaderValues::u_color_effect},
};

/// In the order of EffectsSampler.
constexpr const char* sampler_names[effects_sampler_count] = {
    "s_input_texture_0",
    "s_input_texture_1",
    "s_input_texture_blur_sharpen",
    "s_input_texture_blur_denoise",
    "s_curves",
    "s_highlight_ratios",
    "s_bilateral_grid_blurred",
    "s_bilateral_grid_cumsum",
    "s_pdt_0",
    "s_pdt_1",
    "s_pdt_2",
};

gfx::Owned<gfx::UniformHandle> create(const char* name, gfx::UniformType type, std::uint32_t count = 1) {
    return gfx::Owned(gfx::create_uniform(name, type, count));
}

}  // namespace

const char* name_of(EffectsSampler sampler) { return sampler_names[static_cast<std::size_t>(sampler)]; }

EffectsUniforms::EffectsUniforms()
    : u_lenscorr_(create("u_lenscorr", gfx::UniformType::Vec4, 4)),
      u_blur_settings_(create("u_blur_settings", gfx::UniformType::Vec4)),
      u_level_scales_(create("u_level_scales", gfx::UniformType::Vec4, 2)),
      u_level_offsets_(create("u_level_offsets", gfx::UniformType::Vec4, 2)),
      u_info_(create("u_info", gfx::UniformType::Vec4)) {
    for (const auto& row : vector_rows) vectors_.push_back(create(row.name, gfx::UniformType::Vec4));
    for (const auto& row : matrix_rows) matrices_.push_back(create(row.name, gfx::UniformType::Mat3));
    for (std::size_t i = 0; i < samplers_.size(); ++i) {
        samplers_[i] = create(sampler_names[i], gfx::UniformType::Sampler);
    }
}

void EffectsUniforms::set(const ShaderValues& values) const {
    for (std::size_t i = 0; i < vectors_.size(); ++i) {
        gfx::set_uniform(vectors_[i].get(), std::span((values.*vector_rows[i].value).data(), 4));
    }
    for (std::size_t i = 0; i < matrices_.size(); ++i) {
        gfx::set_uniform(matrices_[i].get(), std::span((values.*matrix_rows[i].value).data(), 9));
    }
    gfx::set_uniform(u_lenscorr_.get(), std::span(values.u_lenscorr[0].data(), 16));
}

void EffectsUniforms::set_level_places(const LevelPlaces& places) const {
    gfx::set_uniform(u_level_scales_.get(), places.scales);
    gfx::set_uniform(u_level_offsets_.get(), places.offsets);
}

void EffectsUniforms::bind(std::vector<gfx::TextureBinding>& bindings, EffectsSampler sampler,
                           const Texture* texture) const {
    const auto stage = static_cast<std::uint8_t>(sampler);
    if (texture && texture->handle()) bindings.push_back({stage, samplers_[stage].get(), texture->handle()});
}

}  // namespace vantrel::gpu
