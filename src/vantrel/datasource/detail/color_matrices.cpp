#include "vantrel/datasource/detail/color_matrices.h"

#include <Eigen/LU>
#include <cmath>

namespace vantrel::ds {
namespace {

using Matrix = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::ColMajor, 4, 4>;

Eigen::PartialPivLU<Matrix> decompose_gram(const Matrix& a) { return Matrix(a.transpose() * a).partialPivLu(); }

Matrix left_inverse(const Matrix& a) { return Matrix(decompose_gram(a).inverse()) * a.transpose(); }

bool has_left_inverse(const Matrix& a) { return std::abs(decompose_gram(a).determinant()) > 1e-5; }

}  // namespace

CameraToXYZ pseudo_inverse(const ColorMatrix& a) { return left_inverse(a.cast<double>()).cast<float>(); }

CameraToXYZ pseudo_inverse_right(const ColorMatrix& a) {
    return left_inverse(a.cast<double>().transpose()).transpose().cast<float>();
}

CameraToXYZ pseudo_inverse_checked(const ColorMatrix& a) {
    if (has_left_inverse(a.cast<double>())) return pseudo_inverse(a);
    if (has_left_inverse(a.cast<double>().transpose())) return pseudo_inverse_right(a);
    throw "Burp!";
}

ColorMatrix dng_xyz_to_camera(const Eigen::Vector4f& analog_balance, const Eigen::Matrix4f& camera_calibration,
                              const ColorMatrix& color_matrix) {
    const Eigen::Index channels = color_matrix.rows();
    ColorMatrix xyz_to_camera = color_matrix;
    for (const Eigen::Matrix4f& factor : {camera_calibration, Eigen::Matrix4f(analog_balance.asDiagonal())}) {
        const auto used = factor.topLeftCorner(channels, channels);
        if (used.allFinite() && (used.diagonal().array() > 0).all()) xyz_to_camera = used * xyz_to_camera;
    }
    return xyz_to_camera;
}

}  // namespace vantrel::ds
