#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "vg/types.h"

namespace vg {

/// Cuts a polygon of any shape into triangles. `ring` names its corners in `points` in the order of growing angles
/// (clockwise on the screen); `holes` are rings inside it in the opposite order. Returns three indices into `points`
/// for each triangle. If edges cross, the triangles cover the polygon only roughly.
std::vector<std::uint32_t> triangulate(std::span<const Point> points, std::vector<std::uint32_t> ring,
                                       std::vector<std::vector<std::uint32_t>> holes);

}  // namespace vg
