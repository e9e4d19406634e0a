#include "vantrel/blade/reports/color_scales.h"

#include <algorithm>
#include <cmath>

namespace vantrel::BLADE {
namespace {

constexpr PackedColor red = pack_color(255, 0, 0);
constexpr PackedColor blue = pack_color(0, 0, 255);

/// The colour of `value` on a line from `low` at `first` to `high` at `last`, with a gamma of 2. An empty range, or the
/// logarithm of 0, gives `low`.
PackedColor blend(float value, float first, float last, PackedColor low, PackedColor high) {
    float t = (value - first) / (last - first);
    if (!std::isfinite(t)) t = 0;
    const auto channel = [&](int shift) {
        const auto of = [&](PackedColor color) { return static_cast<float>(color >> shift & 255); };
        return static_cast<std::uint32_t>(std::sqrt(std::clamp(of(low) * (1 - t) + of(high) * t, 0.0f, 255.0f) * 255));
    };
    return pack_color(channel(0), channel(8), channel(16));
}

}  // namespace

ColorScale minmax_color_scale(bool logarithmic, PackedColor low, PackedColor high) {
    return [=](float value, float min, float max) {
        if (!logarithmic) return blend(value, min, max, low, high);
        return blend(std::log(value), std::log(min > 0 ? min : 0.0001f * max), std::log(max), low, high);
    };
}

ColorScale anchor_colorscale(float anchor, bool symmetric) {
    return [=](float value, float min, float max) {
        constexpr PackedColor green = pack_color(0, 143, 0);
        const float span = std::max(anchor - min, max - anchor);
        if (value < anchor) return blend(value, symmetric ? -span : min, anchor, red, green);
        return blend(value, anchor, symmetric ? anchor + span : max, green, blue);
    };
}

ColorScale extended_unit_colorscale() {
    return [](float value, float min, float max) {
        if (value < 0) return blend(value, min, 0, red, pack_color(127, 17, 51));
        if (value > 1) return blend(value, 1, max, pack_color(51, 17, 127), blue);
        return blend(value, 0, 1, pack_color(0, 0, 0), pack_color(255, 255, 255));
    };
}

}  // namespace vantrel::BLADE
