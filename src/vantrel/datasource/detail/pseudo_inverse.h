#pragma once

#include <Eigen/LU>

#include "vantrel/datasource/ColorInfo.h"

namespace vantrel::ds {

/// Camera to XYZ from XYZ to camera: the least-squares inverse, computed in double precision. A matrix that has none
/// gives values that are not finite or, with fewer than three rows, that mean nothing.
inline CameraToXYZ pseudo_inverse(const ColorMatrix& xyz_to_camera) {
    const Eigen::Matrix<double, Eigen::Dynamic, 3, 0, 4, 3> a = xyz_to_camera.cast<double>();
    const Eigen::Matrix3d gram = a.transpose() * a;
    return (gram.partialPivLu().inverse() * a.transpose()).cast<float>();
}

}  // namespace vantrel::ds
