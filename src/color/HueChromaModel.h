#pragma once

#include <Eigen/Core>

namespace color {

/// The space in which the hue curves and the saturation work. The shaders receive its matrices and do the same
/// arithmetic.
///
/// The working RGB are the cone responses of Oklab, scaled so that D65 white is (1, 1, 1): every grey stays a grey.
/// Their cube roots, multiplied by oklabLMSToLabMatrix(), are lightness and the two opponent axes a and b. The hue is
/// the angle of (a, b) in turns, from 0 to 1: red lies near 0.08, yellow 0.31, green 0.40, cyan 0.54, blue 0.73,
/// magenta 0.91. The chroma is the length of (a, b).
class HueChromaModel {
public:
    HueChromaModel();

    const Eigen::Matrix3d& rgb_to_xyz() const { return rgb_to_xyz_; }
    const Eigen::Matrix3d& xyz_to_rgb() const { return xyz_to_rgb_; }

    struct HueChroma {
        double lightness;
        double chroma;
        double hue;
    };
    HueChroma from_xyz(const Eigen::Vector3d& xyz) const;
    Eigen::Vector3d to_xyz(const HueChroma& color) const;

private:
    Eigen::Matrix3d rgb_to_xyz_;
    Eigen::Matrix3d xyz_to_rgb_;
    Eigen::Matrix3d lab_to_rgb_roots_;
};

}  // namespace color
