#include "vantrel/pipeline/detail/level_parts.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "gfx/renderer.h"

namespace vantrel::pipeline {

Rect whole_level(const ds::ColorInfo& photo, int lod) {
    return {0, 0, std::max(photo.width >> lod, 1), std::max(photo.height >> lod, 1)};
}

Rect part_around(const Box& box, const ds::ColorInfo& photo, int lod, int margin) {
    // The box allows for the effects' reach, but in pixels of the photo. Those of a coarse level are much larger.
    const int reach = 8 + margin;
    const auto span = [&](double low, double high, int photo_pixels, int level_pixels) {
        const auto cell_at = [&](double position, int offset) {
            const double pixel = (position + 1) * std::ldexp(photo_pixels, -lod - 1) + offset;
            return static_cast<int>(std::fmin(std::fmax(pixel, 0), level_pixels - 1)) / part_alignment;
        };
        const int first = cell_at(low, -reach), last = std::max(cell_at(high, reach), first);
        return std::pair{first * part_alignment, std::min((last + 1) * part_alignment, level_pixels)};
    };
    const Rect level = whole_level(photo, lod);
    const auto [left, right] = span(box.x_min, box.x_max, photo.width, level.width);
    const auto [top, bottom] = span(box.y_min, box.y_max, photo.height, level.height);
    return {left, top, right - left, bottom - top};
}

bool contains(const Rect& outer, const Rect& inner) {
    return inner.x >= outer.x && inner.x + inner.width <= outer.x + outer.width && inner.y >= outer.y &&
           inner.y + inner.height <= outer.y + outer.height;
}

bool fits_texture(const Rect& rect) {
    return std::cmp_less_equal(std::max(rect.width, rect.height), gfx::capabilities().max_texture_size);
}

Rect content_rect_of(const Rect& part, const ds::ColorInfo& photo, int lod) {
    const Rect level = whole_level(photo, lod);
    return {-part.x, -part.y, level.width, level.height};
}

}  // namespace vantrel::pipeline
