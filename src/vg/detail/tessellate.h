#pragma once

#include "vg/detail/Mesh.h"
#include "vg/detail/Path.h"
#include "vg/types.h"

namespace vg {

/// Covers the path's inside with triangles. Anti-aliased edges fade over one pixel, half of it on either side.
void fill_path(const Path& path, const FillStyle& style, Mesh& mesh);

/// Covers each outline's stroke. `width` is in pixels; the style's own is not read.
void stroke_path(const Path& path, float width, const StrokeStyle& style, Mesh& mesh);

}  // namespace vg
