#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "gfx/renderer.h"

namespace vantrel::gpu {

inline constexpr std::array<gfx::VertexAttribute, 2> quad_layout = {{{.components = 2}, {.components = 2}}};

/// A rectangle from -1 to 1, with texture coordinates from 0 to 1.
inline gfx::Owned<gfx::BufferHandle> create_quad_vertices() {
    static constexpr float vertices[] = {-1, 1, 0, 1, 1, 1, 1, 1, -1, -1, 0, 0, 1, -1, 1, 0};
    return gfx::Owned(gfx::create_vertex_buffer(quad_layout, std::as_bytes(std::span(vertices))));
}

inline gfx::Owned<gfx::BufferHandle> create_quad_indices() {
    static constexpr std::uint32_t indices[] = {0, 1, 2, 1, 3, 2};
    return gfx::Owned(gfx::create_index_buffer(indices));
}

}  // namespace vantrel::gpu
