#pragma once

#include <Eigen/Core>
#include <array>

/// Colours are XYZ triples relative to a white of luminance 1, unless a name says otherwise; chromaticities are CIE
/// 1931 (x, y). Every function is pure and any thread may call it.
namespace color {

/// The chromaticity; (0, 0) for black and for anything that is not a colour.
Eigen::Vector2d XYZToxy(const Eigen::Vector3d& xyz);
/// (x, y, Y), with x = y = 0 where XYZToxy gives (0, 0).
Eigen::Vector3d XYZToxyY(const Eigen::Vector3d& xyz);

/// Black when y is below 1e-5.
Eigen::Vector3d xyToXYZ(const Eigen::Vector2d& xy, double luminance);
Eigen::Vector3d xyYToXYZ(double x, double y, double luminance);
Eigen::Vector3d xyYToXYZ(const Eigen::Vector3d& xyY);

/// CIELAB relative to `white`, in hundredths of the textbook's scale: L is 1 for the white, and a and b of 1 are a* and
/// b* of 100.
Eigen::Vector3d labToXYZ(double L, double a, double b, const Eigen::Vector3d& white);

/// Oklab (L is 1 for D65 white) to XYZ and back. B. Ottosson, "A perceptual color space for image processing", 2020.
Eigen::Vector3d oklabToXYZ(double L, double a, double b);
Eigen::Vector3d XYZToOklab(const Eigen::Vector3d& xyz);
/// The two steps of XYZToOklab: XYZ to cone responses, and their cube roots to (L, a, b).
const Eigen::Matrix3d& oklabXYZToLMSMatrix();
const Eigen::Matrix3d& oklabLMSToLabMatrix();

/// (0.95047, 1, 1.08883).
Eigen::Vector3d whiteD65XYZ();
/// The chromaticity of whiteD65XYZ.
Eigen::Vector2d whiteD65xy();

/// The chromaticities of red, green and blue.
using Primaries = std::array<Eigen::Vector2d, 3>;
Primaries primariesSRGB();
Primaries primariesProPhoto();

/// From linear RGB to XYZ: (1, 1, 1) becomes `white`.
Eigen::Matrix3d rgbToXYZMatrix(const Primaries& primaries, const Eigen::Vector3d& white);
Eigen::Matrix3d linearSRGBToXYZMatrix();

/// Mixes a linear RGB colour with the grey of its own luminance, just far enough that no channel is negative. `weights`
/// are the luminances of the three primaries. Black when the luminance isn't positive.
Eigen::Vector3d clipToGamut(const Eigen::Vector3d& rgb, const Eigen::Vector3d& weights);

/// The CIE 1931 colour-matching functions at a wavelength in nanometres, from sums of piecewise Gaussians: C. Wyman,
/// P.-P. Sloan, P. Shirley, "Simple Analytic Approximations to the CIE XYZ Color Matching Functions", JCGT 2013.
double cie1931XBar(double wavelength_nm);
double cie1931YBar(double wavelength_nm);
double cie1931ZBar(double wavelength_nm);

}  // namespace color
