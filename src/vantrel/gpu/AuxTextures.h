#pragma once

#include <array>

#include "vantrel/common/MemoryUsage.h"
#include "vantrel/gpu/Texture.h"

namespace vantrel::gpu {

/// What the effects of one view keep from one render to the next. GPU thread only, the destructor too.
struct AuxTextures {
    /// Of the horizontal and the vertical pass. The render job allocates them and sets their content rectangles.
    std::array<Texture, 2> sharpen_pass_textures;
    std::array<Texture, 2> chroma_denoise_pass_textures;
    /// The masks of the gradients, kept by the effects renderer.
    std::array<Texture, 3> effect_textures;

    MemoryUsage memory_usage() const {
        MemoryUsage usage;
        for (const auto& texture : sharpen_pass_textures) usage += texture.memory_usage();
        for (const auto& texture : chroma_denoise_pass_textures) usage += texture.memory_usage();
        for (const auto& texture : effect_textures) usage += texture.memory_usage();
        return usage;
    }
};

}  // namespace vantrel::gpu
