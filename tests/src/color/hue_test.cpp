#include <gmock/gmock.h>

#include <array>

#include "color/HueChromaModel.h"
#include "color/colorimetry.h"
#include "color/gradient_images.h"

TEST(HueChromaModel, finds_hues_again_and_has_none_for_grey) {
    const color::HueChromaModel model;
    EXPECT_LT(model.from_xyz(0.18 * color::whiteD65XYZ()).chroma, 1e-7);
    const Eigen::Vector3d blue = color::linearSRGBToXYZMatrix().col(2);
    EXPECT_NEAR(model.from_xyz(blue).hue, 264.05 / 360, 1e-3);
    EXPECT_LT((model.to_xyz(model.from_xyz(blue)) - blue).norm(), 1e-12);
}

namespace {

using Pixel = std::array<int, 3>;

/// The four corner pixels of an image: top left, top right, bottom left, bottom right.
template <typename Paint>
std::array<Pixel, 4> corners(const Paint& paint) {
    constexpr int size = 64;
    std::array<unsigned char, size * size * 4> rgba{};
    paint(size, rgba.data());
    const auto pixel = [&](int column, int row) -> Pixel {
        const unsigned char* bytes = &rgba[static_cast<std::size_t>(4 * (row * size + column))];
        EXPECT_EQ(bytes[3], 255);
        return {bytes[0], bytes[1], bytes[2]};
    };
    return {pixel(0, 0), pixel(size - 1, 0), pixel(0, size - 1), pixel(size - 1, size - 1)};
}

int brightness(const Pixel& pixel) { return pixel[0] + pixel[1] + pixel[2]; }

}  // namespace

TEST(GradientImages, lab_plane_turns_red_to_the_right_and_yellow_downwards) {
    const auto [green_blue, magenta, green, orange] =
        corners([](int size, unsigned char* rgba) { color::fillLabPlaneGradient(size, size, rgba, 0.6, 0.6); });
    EXPECT_GT(magenta[0], green_blue[0]);
    EXPECT_GT(orange[0], green[0]);
    EXPECT_LT(green[2], green_blue[2]);
    EXPECT_LT(orange[2], magenta[2]);
}

TEST(GradientImages, curve_backgrounds_show_what_a_point_there_does) {
    const auto hue_hue = corners(
        [](int size, unsigned char* rgba) { color::fillHueHueBackground(size, size, rgba, 0, 1, -0.5F, 0.5F); });
    // The top edge turns hues by half a circle forwards, the bottom edge by half a circle backwards: to the same hue.
    for (std::size_t channel = 0; channel < 3; ++channel) EXPECT_NEAR(hue_hue[0][channel], hue_hue[2][channel], 8);

    const auto saturation = corners(
        [](int size, unsigned char* rgba) { color::fillHueSaturationBackground(size, size, rgba, 0, 1, 0, 4); });
    const auto [lowest, highest] = std::ranges::minmax(saturation[2]);
    EXPECT_LT(highest - lowest, 12) << "no colour at the bottom";
    EXPECT_GT(saturation[0][0] - saturation[0][1], 60) << "red at the top";

    const auto lightness = corners(
        [](int size, unsigned char* rgba) { color::fillHueLightnessBackground(size, size, rgba, 0, 1, 0.5F, 1.5F); });
    EXPECT_GT(brightness(lightness[0]), brightness(lightness[2]) + 60);
}
