#include "color/colorimetry.h"

#include <Eigen/LU>
#include <algorithm>
#include <cmath>

namespace color {

namespace {

constexpr double darkest = 1e-5;

/// One lobe of a colour-matching function, with a width for either side of its peak.
double lobe(double wavelength_nm, double height, double peak_nm, double left_width_nm, double right_width_nm) {
    const double distance = (wavelength_nm - peak_nm) / (wavelength_nm < peak_nm ? left_width_nm : right_width_nm);
    return height * std::exp(-0.5 * distance * distance);
}

/// The inverse of CIELAB's lightness function, CIE 015.
double lab_inverse(double t) {
    constexpr double delta = 6.0 / 29.0;
    return t > delta ? t * t * t : 3 * delta * delta * (t - 4.0 / 29.0);
}

struct OklabMatrices {
    Eigen::Matrix3d xyz_to_lms;
    Eigen::Matrix3d lms_to_lab;
    Eigen::Matrix3d lms_to_xyz;
    Eigen::Matrix3d lab_to_lms;
};

const OklabMatrices& oklab_matrices() {
    static const OklabMatrices matrices = [] {
        OklabMatrices m;
        m.xyz_to_lms << 0.8189330101, 0.3618667424, -0.1288597137,  //
            0.0329845436, 0.9293118715, 0.0361456387,               //
            0.0482003018, 0.2643662691, 0.6338517070;
        m.lms_to_lab << 0.2104542553, 0.7936177850, -0.0040720468,  //
            1.9779984951, -2.4285922050, 0.4505937099,              //
            0.0259040371, 0.7827717662, -0.8086757660;
        m.lms_to_xyz = m.xyz_to_lms.inverse();
        m.lab_to_lms = m.lms_to_lab.inverse();
        return m;
    }();
    return matrices;
}

}  // namespace

Eigen::Vector2d XYZToxy(const Eigen::Vector3d& xyz) {
    const double sum = xyz.sum();
    if (!(sum >= darkest)) return {0, 0};
    return {xyz.x() / sum, xyz.y() / sum};
}

Eigen::Vector3d XYZToxyY(const Eigen::Vector3d& xyz) {
    const Eigen::Vector2d xy = XYZToxy(xyz);
    return {xy.x(), xy.y(), xyz.y()};
}

Eigen::Vector3d xyToXYZ(const Eigen::Vector2d& xy, double luminance) { return xyYToXYZ(xy.x(), xy.y(), luminance); }

Eigen::Vector3d xyYToXYZ(double x, double y, double luminance) {
    if (!(y >= darkest)) return {0, 0, 0};
    return {x * luminance / y, luminance, (1 - x - y) * luminance / y};
}

Eigen::Vector3d xyYToXYZ(const Eigen::Vector3d& xyY) { return xyYToXYZ(xyY.x(), xyY.y(), xyY.z()); }

Eigen::Vector3d labToXYZ(double L, double a, double b, const Eigen::Vector3d& white) {
    const double fy = (L + 0.16) / 1.16;
    return white.cwiseProduct(Eigen::Vector3d{lab_inverse(fy + a / 5), lab_inverse(fy), lab_inverse(fy - b / 2)});
}

Eigen::Vector3d oklabToXYZ(double L, double a, double b) {
    const OklabMatrices& m = oklab_matrices();
    const Eigen::Vector3d roots = m.lab_to_lms * Eigen::Vector3d{L, a, b};
    return m.lms_to_xyz * roots.cwiseProduct(roots).cwiseProduct(roots);
}

Eigen::Vector3d XYZToOklab(const Eigen::Vector3d& xyz) {
    const OklabMatrices& m = oklab_matrices();
    const Eigen::Vector3d lms = m.xyz_to_lms * xyz;
    return m.lms_to_lab * Eigen::Vector3d{std::cbrt(lms.x()), std::cbrt(lms.y()), std::cbrt(lms.z())};
}

Eigen::Vector3d whiteD65XYZ() { return {0.95047, 1, 1.08883}; }

const Eigen::Matrix3d& oklabXYZToLMSMatrix() { return oklab_matrices().xyz_to_lms; }

const Eigen::Matrix3d& oklabLMSToLabMatrix() { return oklab_matrices().lms_to_lab; }

Eigen::Vector2d whiteD65xy() { return {0.3127266146810121, 0.32902313032606195}; }

Primaries primariesSRGB() { return {{{0.64, 0.33}, {0.30, 0.60}, {0.15, 0.06}}}; }

Primaries primariesProPhoto() { return {{{0.7347, 0.2653}, {0.1596, 0.8404}, {0.0366, 0.0001}}}; }

Eigen::Matrix3d rgbToXYZMatrix(const Primaries& primaries, const Eigen::Vector3d& white) {
    Eigen::Matrix3d chromaticities;
    for (int i = 0; i < 3; ++i) {
        const Eigen::Vector2d& xy = primaries[static_cast<std::size_t>(i)];
        chromaticities.col(i) << xy.x(), xy.y(), 1 - xy.x() - xy.y();
    }
    const Eigen::Vector3d amounts = chromaticities.inverse() * white;
    return chromaticities * amounts.asDiagonal();
}

Eigen::Matrix3d linearSRGBToXYZMatrix() { return rgbToXYZMatrix(primariesSRGB(), whiteD65XYZ()); }

Eigen::Vector3d clipToGamut(const Eigen::Vector3d& rgb, const Eigen::Vector3d& weights) {
    const double luminance = rgb.dot(weights);
    if (!(luminance > 0)) return {0, 0, 0};
    const double lowest = std::min(rgb.minCoeff(), 0.0);
    const double grey_share = lowest / (lowest - luminance);
    return grey_share * Eigen::Vector3d::Constant(luminance) + (1 - grey_share) * rgb;
}

double cie1931XBar(double wavelength_nm) {
    return lobe(wavelength_nm, 1.056, 599.8, 37.9, 31.0) + lobe(wavelength_nm, 0.362, 442.0, 16.0, 26.7) +
           lobe(wavelength_nm, -0.065, 501.1, 20.4, 26.2);
}

double cie1931YBar(double wavelength_nm) {
    return lobe(wavelength_nm, 0.821, 568.8, 46.9, 40.5) + lobe(wavelength_nm, 0.286, 530.9, 16.3, 31.1);
}

double cie1931ZBar(double wavelength_nm) {
    return lobe(wavelength_nm, 1.217, 437.0, 11.8, 36.0) + lobe(wavelength_nm, 0.681, 459.0, 26.0, 13.8);
}

}  // namespace color
