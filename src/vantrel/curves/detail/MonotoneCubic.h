#pragma once

#include <Eigen/Core>
#include <span>
#include <vector>

namespace vantrel::curves::detail {

/// A smooth line through points that never overshoots them: F. N. Fritsch, J. Butland, "A Method for Constructing Local
/// Monotone Piecewise Cubic Interpolants", 1984. Constant before the first and after the last point.
class MonotoneCubic {
public:
    /// At least one point, sorted by x; one that doesn't lie right of its predecessor is left out.
    explicit MonotoneCubic(std::span<const Eigen::Vector2f> points);

    float at(float x) const;

private:
    std::vector<Eigen::Vector2f> points_;
    std::vector<float> slopes_;
};

}  // namespace vantrel::curves::detail
