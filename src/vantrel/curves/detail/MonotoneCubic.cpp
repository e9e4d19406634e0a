#include "vantrel/curves/detail/MonotoneCubic.h"

#include <algorithm>
#include <cmath>

namespace vantrel::curves::detail {

MonotoneCubic::MonotoneCubic(std::span<const Eigen::Vector2f> points) {
    for (const Eigen::Vector2f& point : points) {
        if (points_.empty() || point.x() > points_.back().x()) points_.push_back(point);
    }
    slopes_.assign(points_.size(), 0);
    if (points_.size() < 2) return;

    const auto width = [&](std::size_t i) { return points_[i + 1].x() - points_[i].x(); };
    const auto secant = [&](std::size_t i) { return (points_[i + 1].y() - points_[i].y()) / width(i); };

    const std::size_t last = points_.size() - 1;
    for (std::size_t i = 1; i < last; ++i) {
        const float before = secant(i - 1);
        const float after = secant(i);
        if (before * after <= 0) continue;
        const float weight_before = width(i - 1) + 2 * width(i);
        const float weight_after = 2 * width(i - 1) + width(i);
        slopes_[i] = (weight_before + weight_after) / (weight_before / before + weight_after / after);
    }

    // The end pieces are parabolas, unless those would overshoot.
    const auto end_slope = [](float end_secant, float inner_slope) {
        const float slope = (3 * end_secant - inner_slope) / 2;
        return slope * end_secant <= 0 ? 0 : slope;
    };
    slopes_.front() = last == 1 ? secant(0) : end_slope(secant(0), slopes_[1]);
    slopes_.back() = last == 1 ? secant(0) : end_slope(secant(last - 1), slopes_[last - 1]);
}

float MonotoneCubic::at(float x) const {
    const auto right =
        std::upper_bound(points_.begin(), points_.end(), x, [](float value, const auto& p) { return value < p.x(); });
    if (right == points_.begin()) return points_.front().y();
    if (right == points_.end()) return points_.back().y();

    const auto i = static_cast<std::size_t>(right - points_.begin()) - 1;
    const float width = points_[i + 1].x() - points_[i].x();
    const float t = (x - points_[i].x()) / width;
    const float s = 1 - t;
    return points_[i].y() * s * s * (1 + 2 * t) + points_[i + 1].y() * t * t * (1 + 2 * s) +
           width * s * t * (slopes_[i] * s - slopes_[i + 1] * t);
}

}  // namespace vantrel::curves::detail
