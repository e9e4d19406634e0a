#pragma once

#include <functional>
#include <vector>

#include "gfx/renderer.h"
#include "vantrel/adjustments/ViewGeometry.h"
#include "vantrel/adjustments/shader_values.h"

namespace vantrel::gpu {

class Texture;

struct PicturePart {
    gfx::PixelRect rect;
    bool may_clip = true;
};

/// Cuts an area of a target into parts that read clipped texels of the source and parts that don't. The latter get
/// a shader that can't rebuild highlights: a software renderer would do that most costly step for every pixel.
///
/// `read_by` tells what the pixels of a rectangle read, in normalised source coordinates. A source that keeps no peaks
/// gives one part.
std::vector<PicturePart> split_by_clipping(const gfx::PixelRect& area, const Texture& source,
                                           const pipeline::ShaderValues& values,
                                           const std::function<Box(const gfx::PixelRect&)>& read_by);

}  // namespace vantrel::gpu
