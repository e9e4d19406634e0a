#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "vg/DrawData.h"
#include "vg/detail/Affine.h"

namespace vg {

template <typename... Indices>
void append_indices(std::vector<std::uint32_t>& indices, Indices... values) {
    const std::size_t at = indices.size();
    indices.resize(at + sizeof...(values));
    std::uint32_t* to = indices.data() + at;
    ((*to++ = values), ...);
}

/// Gives every corner of a shape its colour or its place in the paint, and appends it to the frame.
class Mesh {
public:
    /// `to_paint` turns pixels into the paint's coordinates. If all but e and f are 0, every corner gets (e, f).
    Mesh(DrawData& data, const Affine& to_paint, Color color)
        : data_(data), to_paint_(to_paint), rgb_(color & 0xFFFFFF), alpha_(static_cast<float>(color >> 24)) {}

    /// `coverage` from 0 to 1 is how much of the colour shows.
    std::uint32_t corner(Point at, float coverage) {
        const Point uv = to_paint_(at);
        const auto alpha = static_cast<std::uint32_t>(alpha_ * coverage + 0.5f);
        data_.vertices.push_back({at.x, at.y, uv.x, uv.y, rgb_ | alpha << 24});
        return static_cast<std::uint32_t>(data_.vertices.size() - 1);
    }

    /// Does covering a pixel twice show?
    bool is_translucent() const { return alpha_ < 255; }

    void triangle(std::uint32_t a, std::uint32_t b, std::uint32_t c) { append_indices(data_.indices, a, b, c); }
    void quad(std::uint32_t a, std::uint32_t b, std::uint32_t c, std::uint32_t d) {
        append_indices(data_.indices, a, b, c, a, c, d);
    }

private:
    DrawData& data_;
    Affine to_paint_;
    std::uint32_t rgb_;
    float alpha_;
};

}  // namespace vg
