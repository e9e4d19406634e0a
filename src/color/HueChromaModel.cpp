#include "color/HueChromaModel.h"

#include <Eigen/LU>
#include <cmath>
#include <numbers>

#include "color/colorimetry.h"

namespace color {

HueChromaModel::HueChromaModel() {
    const Eigen::Vector3d white = oklabXYZToLMSMatrix() * whiteD65XYZ();
    xyz_to_rgb_ = white.cwiseInverse().asDiagonal() * oklabXYZToLMSMatrix();
    rgb_to_xyz_ = xyz_to_rgb_.inverse();
    lab_to_rgb_roots_ = oklabLMSToLabMatrix().inverse();
}

HueChromaModel::HueChroma HueChromaModel::from_xyz(const Eigen::Vector3d& xyz) const {
    const Eigen::Vector3d rgb = xyz_to_rgb_ * xyz;
    const Eigen::Vector3d lab =
        oklabLMSToLabMatrix() * Eigen::Vector3d{std::cbrt(rgb.x()), std::cbrt(rgb.y()), std::cbrt(rgb.z())};
    const double turns = std::atan2(lab.z(), lab.y()) / (2 * std::numbers::pi);
    return {.lightness = lab.x(), .chroma = lab.tail<2>().norm(), .hue = turns - std::floor(turns)};
}

Eigen::Vector3d HueChromaModel::to_xyz(const HueChroma& color) const {
    const double angle = color.hue * 2 * std::numbers::pi;
    const Eigen::Vector3d lab{color.lightness, color.chroma * std::cos(angle), color.chroma * std::sin(angle)};
    const Eigen::Vector3d roots = lab_to_rgb_roots_ * lab;
    return rgb_to_xyz_ * roots.cwiseProduct(roots).cwiseProduct(roots);
}

}  // namespace color
