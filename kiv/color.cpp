#include "kiv/color.h"

#include <Eigen/LU>
#include <algorithm>
#include <array>
#include <cmath>

#include "color/colorimetry.h"

namespace kiv {

namespace {

constexpr std::array<unsigned, 4> shifts{0, 8, 16, 24};

float channel(std::uint32_t color, unsigned shift) { return static_cast<float>(color >> shift & 0xFFU) / 255.0F; }

std::uint32_t packed(float value, unsigned shift) {
    return static_cast<std::uint32_t>(std::clamp(value, 0.0F, 1.0F) * 255.0F) << shift;
}

/// Moves red, green and blue away from their mean (`amount` above 1) or towards it.
std::uint32_t spread(std::uint32_t color, float amount) {
    const std::uint32_t mean = ((color & 0xFFU) + (color >> 8U & 0xFFU) + (color >> 16U & 0xFFU)) / 3;
    const float grey = static_cast<float>(mean) / 255.0F;
    std::uint32_t result = color & 0xFF000000U;
    for (const unsigned shift : {0U, 8U, 16U}) {
        result |= packed(amount * channel(color, shift) + (1 - amount) * grey, shift);
    }
    return result;
}

}  // namespace

std::uint32_t fade(std::uint32_t color, float factor) {
    return with_alpha(color, static_cast<int>(static_cast<float>(alpha_of(color)) * factor));
}

std::uint32_t saturate(std::uint32_t color) { return spread(color, 1.3F); }

std::uint32_t desaturate(std::uint32_t color) { return spread(color, 0.4F); }

std::uint32_t mix(std::uint32_t a, std::uint32_t b, float t) {
    std::uint32_t result = 0;
    for (const unsigned shift : shifts) {
        result |= packed((1 - t) * channel(a, shift) + t * channel(b, shift), shift);
    }
    return result;
}

std::uint32_t oklch_to_rgba8(float lightness, float chroma, float hue) {
    const Eigen::Vector3d xyz = color::oklabToXYZ(lightness, chroma * std::cos(hue), chroma * std::sin(hue));
    const Eigen::Vector3d linear = color::linearSRGBToXYZMatrix().inverse() * xyz;
    const Eigen::Vector3d shown = color::clipToGamut(linear, {0.2, 0.7, 0.1});
    std::uint32_t result = 0xFF000000U;
    for (const int i : {0, 1, 2}) {
        const double encoded = std::sqrt(std::clamp(shown[i], 0.0, 1.0));
        result |= packed(static_cast<float>(encoded), shifts.at(static_cast<std::size_t>(i)));
    }
    return result;
}

std::uint32_t hsva_to_rgba8(float hue, float saturation, float value, float alpha) {
    const float chroma = saturation * value;
    const float sector = 6 * hue;
    const float middle = chroma * (1 - std::abs(sector - 2 * std::floor(sector / 2) - 1));
    const float least = value - chroma;
    const auto pack = [&](float red, float green, float blue) {
        return packed(red + least, 0) | packed(green + least, 8) | packed(blue + least, 16) | packed(alpha, 24);
    };
    if (sector <= 1) return pack(chroma, middle, 0);
    if (sector <= 2) return pack(middle, chroma, 0);
    if (sector <= 3) return pack(0, chroma, middle);
    if (sector <= 4) return pack(0, middle, chroma);
    if (sector <= 5) return pack(middle, 0, chroma);
    return pack(chroma, 0, middle);
}

std::uint32_t hsl_to_rgba8(float hue, float saturation, float lightness, float alpha) {
    const float most =
        lightness <= 0.5F ? lightness * (1 + saturation) : lightness + saturation - lightness * saturation;
    const float least = 2 * lightness - most;
    const auto channel = [&](float turn) {
        turn -= std::floor(turn);
        if (turn < 1.0F / 6) return least + (most - least) * 6 * turn;
        if (turn < 0.5F) return most;
        if (turn < 2.0F / 3) return least + (most - least) * (2.0F / 3 - turn) * 6;
        return least;
    };
    return packed(channel(hue + 1.0F / 3), 0) | packed(channel(hue), 8) | packed(channel(hue - 1.0F / 3), 16) |
           packed(alpha, 24);
}

}  // namespace kiv
