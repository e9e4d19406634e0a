#pragma once

#include <cstdint>
#include <vector>

#include "vg/types.h"

namespace vg {

/// A corner of a triangle. `u` and `v` are texels of the glyph atlas or, for a paint, the paint's own coordinates.
struct Vertex {
    float x = 0;  ///< In pixels of the target, from its upper left corner.
    float y = 0;
    float u = 0;
    float v = 0;
    Color color = 0;
};

/// Triangles drawn with one state.
struct Batch {
    enum class Kind : std::uint8_t {
        /// Vertex colour times the glyph atlas. Shapes use the atlas's white texel, so they share batches with text.
        Plain,
        Box,
        Radial,
        Image,
    };

    Kind kind = Kind::Plain;
    ImageHandle image{};
    /// In whole pixels: left, top, right, bottom.
    std::int32_t clip[4] = {};
    /// Box: half width less the radius, half height less the radius, corner radius, feather.
    /// Radial: inner radius, outer radius.
    float parameters[4] = {};
    Color inner = 0;
    Color outer = 0;
    std::uint32_t first_index = 0;
    std::uint32_t index_count = 0;
};

/// A frame as triangles, in drawing order.
struct DrawData {
    std::vector<Vertex> vertices;
    std::vector<std::uint32_t> indices;
    std::vector<Batch> batches;
};

}  // namespace vg
