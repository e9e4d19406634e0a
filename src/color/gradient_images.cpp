#include "color/gradient_images.h"

#include <Eigen/LU>
#include <algorithm>
#include <array>
#include <cmath>

#include "color/HueChromaModel.h"
#include "color/colorimetry.h"
#include "color/gamma_ramp.h"

namespace color {

namespace {

/// Linear light in 4096 steps to the bytes that a display expects.
std::array<unsigned char, 4096> make_display_bytes() {
    const auto encode = createGammaRamp(GAMMA_RAMP_SRGB, false);
    std::array<unsigned char, 4096> bytes{};
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        const double linear = static_cast<double>(i) / static_cast<double>(bytes.size() - 1);
        bytes[i] = static_cast<unsigned char>(std::lround(255 * encode(linear)));
    }
    return bytes;
}

/// Calls xyz_at(x, y) for the centre of each pixel, x growing to the right and y upwards, both from 0 to 1.
template <typename XyzAt>
void fill_image(int width, int height, unsigned char* rgba, const XyzAt& xyz_at) {
    const Eigen::Matrix3d srgb_to_xyz = linearSRGBToXYZMatrix();
    const Eigen::Matrix3d xyz_to_srgb = srgb_to_xyz.inverse();
    const Eigen::Vector3d luminances = srgb_to_xyz.row(1);
    const auto display_bytes = make_display_bytes();
    const auto brightest = static_cast<double>(display_bytes.size() - 1);

    for (int row = 0; row < height; ++row) {
        for (int column = 0; column < width; ++column) {
            const Eigen::Vector3d xyz = xyz_at((column + 0.5) / width, 1 - (row + 0.5) / height);
            const Eigen::Vector3d rgb = clipToGamut(xyz_to_srgb * xyz, luminances);
            for (int channel = 0; channel < 3; ++channel) {
                const double linear = std::clamp(rgb[channel], 0.0, 1.0);
                *rgba++ = display_bytes[static_cast<std::size_t>(std::lround(linear * brightest))];
            }
            *rgba++ = 255;
        }
    }
}

struct CurveDomain {
    float x_min;
    float x_max;
    float y_min;
    float y_max;
};

/// Calls xyz_at(color, value) with a colour of the pixel's hue and the curve value that the pixel stands for.
template <typename XyzAt>
void fill_hue_image(int width, int height, unsigned char* rgba, const CurveDomain& domain, const XyzAt& xyz_at) {
    constexpr HueChromaModel::HueChroma typical{.lightness = 0.62, .chroma = 0.1, .hue = 0};
    fill_image(width, height, rgba, [&](double x, double y) {
        HueChromaModel::HueChroma hue_color = typical;
        hue_color.hue = std::lerp(domain.x_min, domain.x_max, x);
        return xyz_at(hue_color, std::lerp(domain.y_min, domain.y_max, y));
    });
}

}  // namespace

void fillLabPlaneGradient(int width, int height, unsigned char* rgba, double L, double range) {
    fill_image(width, height, rgba,
               [&](double x, double y) { return labToXYZ(L, (x - 0.5) * range, (0.5 - y) * range, whiteD65XYZ()); });
}

void fillHueHueBackground(int width, int height, unsigned char* rgba, float x_min, float x_max, float y_min,
                          float y_max) {
    const HueChromaModel model;
    fill_hue_image(width, height, rgba, {x_min, x_max, y_min, y_max},
                   [&](HueChromaModel::HueChroma hue_color, double turn) {
                       hue_color.hue += turn;
                       return model.to_xyz(hue_color);
                   });
}

void fillHueSaturationBackground(int width, int height, unsigned char* rgba, float x_min, float x_max, float y_min,
                                 float y_max) {
    const HueChromaModel model;
    fill_hue_image(width, height, rgba, {x_min, x_max, y_min, y_max},
                   [&](HueChromaModel::HueChroma hue_color, double factor) {
                       // Colours soon leave sRGB when their chroma grows: so it grows ever slower.
                       hue_color.chroma = 0.13 * (1 - std::exp(-factor));
                       return model.to_xyz(hue_color);
                   });
}

void fillHueLightnessBackground(int width, int height, unsigned char* rgba, float x_min, float x_max, float y_min,
                                float y_max) {
    const HueChromaModel model;
    fill_hue_image(width, height, rgba, {x_min, x_max, y_min, y_max},
                   [&](const HueChromaModel::HueChroma& hue_color, double factor) {
                       return Eigen::Vector3d{factor * model.to_xyz(hue_color)};
                   });
}

}  // namespace color
