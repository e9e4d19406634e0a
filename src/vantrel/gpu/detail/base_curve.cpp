#include "vantrel/gpu/detail/base_curve.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace vantrel::gpu {
namespace {

/// A cubic Bézier curve from (0, 0) to (1, 1). The values are slope and length of its handle at black, then at white.
float base_curve_at(float x, const Eigen::Vector4f& handles) {
    const float x1 = std::clamp(handles[1], 0.0F, 1.0F), x2 = 1 - std::clamp(handles[3], 0.0F, 1.0F);
    const float y1 = x1 * handles[0], y2 = 1 - (1 - x2) * handles[2];
    const auto at = [](float t, float first, float second) {
        return 3 * t * (1 - t) * ((1 - t) * first + t * second) + t * t * t;
    };
    float low = 0, high = 1;
    for (int i = 0; i < 20; ++i) {
        const float middle = (low + high) / 2;
        (at(middle, x1, x2) < x ? low : high) = middle;
    }
    return std::clamp(at(low, y1, y2), 0.0F, 1.0F);
}

/// The value at `x`, from samples at equal steps from 0 to 1.
float interpolate(std::span<const float> table, float x) {
    const float position = x * static_cast<float>(table.size() - 1);
    const auto index = std::min(static_cast<std::size_t>(position), table.size() - 2);
    return std::lerp(table[index], table[index + 1], position - static_cast<float>(index));
}

}  // namespace

void merge_base_curve(pipeline::ShaderValues& values, std::span<float> smart_curve) {
    const bool is_straight = values.u_bezier[0] == 1 && values.u_bezier[2] == 1;
    if (is_straight) return;
    const std::vector<float> drawn(smart_curve.begin(), smart_curve.end());
    for (std::size_t i = 0; i < smart_curve.size(); ++i) {
        const float x = static_cast<float>(i) / static_cast<float>(smart_curve.size() - 1);
        const float base = base_curve_at(x, values.u_bezier);
        smart_curve[i] = std::lerp(base, interpolate(drawn, base), values.u_contrast[3]);
    }
    values.u_contrast[3] = 1;
}

}  // namespace vantrel::gpu
