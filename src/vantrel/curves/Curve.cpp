#include "vantrel/curves/Curve.h"

#include <algorithm>
#include <cmath>

namespace vantrel::curves {

std::function<float(float)> Curve::create_function() {
    return [this](float x) { return evaluate(x); };
}

void Curve::reset(bool clear) {
    points = clear ? std::vector<Eigen::Vector2f>{} : default_points;
    dirty = true;
}

const std::function<float(float)>& Curve::get_function() {
    if (!function_) function_ = create_function();
    return function_;
}

std::span<const float, table_size> Curve::table() {
    if (dirty) compile(table_);
    dirty = false;
    return table_;
}

float Curve::evaluate(float x) {
    const std::span<const float, table_size> samples = table();
    const float position = (x - min.x()) / (max.x() - min.x()) * static_cast<float>(table_size - 1);
    if (!(position > 0)) return samples.front();
    if (position >= static_cast<float>(table_size - 1)) return samples.back();
    const auto left = static_cast<std::size_t>(position);
    return std::lerp(samples[left], samples[left + 1], position - static_cast<float>(left));
}

}  // namespace vantrel::curves
