#pragma once

#include <cstdint>

#include "gfx/texture_format.h"

namespace vantrel::gpu {

/// How a level of detail lies in GPU memory, and what a texel of its source texture means. Shaders see the number in
/// u_input_metadata.x.
enum class GPUPhotoMemoryFormat : std::int32_t {
    RGBa16 = 0,     ///< red, green and blue of the camera, linear
    Y16CoCg8 = 1,   ///< chroma in red and green, luma in blue (low byte) and alpha (high byte)
    Y12CoCg10 = 2,  ///< chroma in red and green, luma in blue (low 10 bits) and alpha (high 2 bits)
};

}  // namespace vantrel::gpu
