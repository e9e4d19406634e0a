#pragma once

#include <cstdint>

/// Packed colours, 0xAABBGGRR with straight alpha. Pure functions.
namespace kiv {

constexpr std::uint32_t transparent = 0;

constexpr int alpha_of(std::uint32_t color) { return static_cast<int>(color >> 24U); }
constexpr std::uint32_t with_alpha(std::uint32_t color, int alpha) {
    return (color & 0x00FFFFFFU) | static_cast<std::uint32_t>(alpha) << 24U;
}
/// Multiplies the alpha.
std::uint32_t fade(std::uint32_t color, float factor);

std::uint32_t saturate(std::uint32_t color);
std::uint32_t desaturate(std::uint32_t color);
/// `a` at `t` 0, `b` at 1, alpha included.
std::uint32_t mix(std::uint32_t a, std::uint32_t b, float t);

/// Oklab lightness, chroma and hue angle in radians. Colours that the display can't show lose chroma, not luminance.
std::uint32_t oklch_to_rgba8(float lightness, float chroma, float hue);

/// Hue in turns, from 0 to 1. Above 1, the colours run back from red towards magenta.
std::uint32_t hsva_to_rgba8(float hue, float saturation, float value, float alpha);
/// Hue in turns. It may be any number: 1.2 is the same as 0.2.
std::uint32_t hsl_to_rgba8(float hue, float saturation, float lightness, float alpha);

}  // namespace kiv
