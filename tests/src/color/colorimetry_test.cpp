#include "color/colorimetry.h"

#include <gmock/gmock.h>

#include <Eigen/LU>
#include <cmath>
#include <limits>

#include "color/gamma_ramp.h"

using color::Default_Gamma_Ramp;

namespace {

void expect_near(const Eigen::MatrixXd& actual, const Eigen::MatrixXd& expected, double tolerance) {
    EXPECT_LT((actual - expected).cwiseAbs().maxCoeff(), tolerance) << actual << "\nexpected\n" << expected;
}

}  // namespace

TEST(Colorimetry, linear_srgb_matrix_is_the_published_one) {
    Eigen::Matrix3d published;
    published << 0.4124564, 0.3575761, 0.1804375,  //
        0.2126729, 0.7151522, 0.0721750,           //
        0.0193339, 0.1191920, 0.9503041;
    expect_near(color::linearSRGBToXYZMatrix(), published, 1e-7);
}

TEST(Colorimetry, converts_lab_and_oklab_of_known_colors) {
    const Eigen::Vector3d white = color::whiteD65XYZ();
    expect_near(color::labToXYZ(1, 0, 0, white), white, 1e-15);
    // sRGB red: CIELAB (53.2408, 80.0925, 67.2032), Oklab (0.627955, 0.224863, 0.125846).
    const Eigen::Vector3d red = color::linearSRGBToXYZMatrix().col(0);
    expect_near(color::labToXYZ(0.532408, 0.800925, 0.672032, white), red, 1e-5);
    expect_near(color::oklabToXYZ(0.627955, 0.224863, 0.125846), red, 2e-4);
    expect_near(color::XYZToOklab(color::oklabToXYZ(0.4, -0.1, 0.2)), Eigen::Vector3d(0.4, -0.1, 0.2), 1e-12);
}

TEST(Colorimetry, black_and_broken_colors_have_no_chromaticity) {
    const double nan = std::numeric_limits<double>::quiet_NaN();
    EXPECT_EQ(color::XYZToxy({0, 0, 9e-6}), Eigen::Vector2d(0, 0));
    EXPECT_EQ(color::XYZToxy({nan, 1, 1}), Eigen::Vector2d(0, 0));
    EXPECT_EQ(color::xyToXYZ({0.3, 9e-6}, 1), Eigen::Vector3d(0, 0, 0));
    expect_near(color::XYZToxy(color::whiteD65XYZ()), color::whiteD65xy(), 1e-15);
    expect_near(color::xyToXYZ(color::whiteD65xy(), 1), color::whiteD65XYZ(), 1e-12);
}

TEST(Colorimetry, clipping_to_the_gamut_keeps_the_luminance) {
    const Eigen::Vector3d weights{0.2, 0.7, 0.1};
    const Eigen::Vector3d clipped = color::clipToGamut({1, -0.1, 0.4}, weights);
    EXPECT_NEAR(clipped.y(), 0, 1e-15);
    EXPECT_NEAR(clipped.dot(weights), 0.17, 1e-15);
    EXPECT_EQ(color::clipToGamut({0.1, 0.2, 0.3}, weights), Eigen::Vector3d(0.1, 0.2, 0.3));
    EXPECT_EQ(color::clipToGamut({0.1, -0.2, 0.1}, weights), Eigen::Vector3d(0, 0, 0));
}

TEST(GammaRamp, encodes_middle_grey_and_inverts) {
    const struct {
        Default_Gamma_Ramp ramp;
        double encoded_18_percent;
    } cases[] = {
        {color::GAMMA_RAMP_LINEAR, 0.18},
        {color::GAMMA_RAMP_SRGB, 0.461356},
        {color::GAMMA_RAMP_L_STAR, 0.494961},
        {color::GAMMA_RAMP_1_8, std::pow(0.18, 1 / 1.8)},
        {color::GAMMA_RAMP_2_0, std::sqrt(0.18)},
        {color::GAMMA_RAMP_2_2, std::pow(0.18, 1 / 2.2)},
        {color::GAMMA_RAMP_2_4, std::pow(0.18, 1 / 2.4)},
        {color::GAMMA_RAMP_2_8, std::pow(0.18, 1 / 2.8)},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.ramp);
        const auto encode = color::createGammaRamp(c.ramp, false);
        const auto decode = color::createGammaRamp(c.ramp, true);
        EXPECT_NEAR(encode(0.18), c.encoded_18_percent, 1e-6);
        for (const double linear : {0.0, 0.001, 0.0031, 0.009, 0.5, 1.0})
            EXPECT_NEAR(decode(encode(linear)), linear, 1e-7);
    }
}
