#include "vantrel/curves/UnitCurve.h"

#include "vantrel/curves/detail/MonotoneCubic.h"

namespace vantrel::curves {

UnitCurve::UnitCurve() {
    default_points = {{0, 0}, {1, 1}};
    points = default_points;
}

std::function<float(float)> UnitCurve::create_default_function() {
    return [](float x) { return x; };
}

void UnitCurve::compile(std::span<float, table_size> samples) const {
    std::vector<Eigen::Vector2f> anchors = points;
    if (anchors.size() < 2) {
        if (anchors.empty() || anchors.front().x() > 0) anchors.insert(anchors.begin(), {0, 0});
        if (anchors.back().x() < 1) anchors.emplace_back(1, 1);
    }
    const detail::MonotoneCubic line{anchors};
    for (std::size_t i = 0; i < samples.size(); ++i) samples[i] = line.at(x_of_sample(static_cast<int>(i)));
}

}  // namespace vantrel::curves
