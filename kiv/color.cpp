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

}  // namespace kiv
