#pragma once

#include <cstdint>
#include <functional>

namespace vantrel::BLADE {

/// Red in the lowest byte, then green and blue.
using PackedColor = std::uint32_t;

constexpr PackedColor pack_color(std::uint32_t red, std::uint32_t green, std::uint32_t blue) {
    return red | green << 8 | blue << 16;
}

/// The colour of a value among others that lie between `min` and `max`, which may be the same.
using ColorScale = std::function<PackedColor(float value, float min, float max)>;

ColorScale minmax_color_scale(bool logarithmic, PackedColor low, PackedColor high);
/// Green at the anchor, red below and blue above. With `symmetric`, red is full at -s and blue at `anchor` + s, where s
/// is the length of the longer side.
ColorScale anchor_colorscale(float anchor, bool symmetric);
/// Grey from 0 to 1, red below and blue above.
ColorScale extended_unit_colorscale();

}  // namespace vantrel::BLADE
