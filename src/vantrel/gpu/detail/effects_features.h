#pragma once

#include <cstdint>

#include "vantrel/adjustments/RenderParameters.h"
#include "vantrel/adjustments/shader_values.h"

namespace vantrel::gpu {

/// What the main shader can leave out; the bits are those of shaders/features.glsl.
enum EffectsFeature : std::uint32_t {
    packed_source = 1,
    tone_curves = 2,
    color_changes = 4,
    lens_correction = 8,
    sharpening = 16,
    color_denoising = 32,
    local_tones = 64,
    gradients = 128,
    highlight_map = 256,
    debug_views = 512,
    quick_denoising = 1024,
    /// These two take away from the shader what it otherwise always has.
    no_highlights = 2048,
    no_level_blend = 4096,
};

/// Takes the strength from curves that change nothing, so that they need no feature.
void switch_off_neutral_curves(pipeline::ShaderValues& values, const pipeline::RenderParameters& parameters);

/// The features that a picture with these values needs.
std::uint32_t needed_features(const pipeline::ShaderValues& values, const pipeline::RenderParameters& parameters);

}  // namespace vantrel::gpu
