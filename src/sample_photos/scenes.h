#pragma once

#include <array>
#include <string_view>

#include "sample_photos/drawing.h"

namespace sample_photos {

/// A place in the upright picture: x from 0 to `aspect` (width / height), y from 0 at the top to 1.
struct Place {
    float x;
    float y;
    float aspect;
    /// The width of the sharpest edge in the same unit: a pixel or somewhat more.
    float pixel;
};

using SceneFn = Color (*)(const Place& place);

Color color_chart(const Place& place);
Color test_patterns(const Place& place);
Color mountain_lake(const Place& place);
Color mountain_sunset(const Place& place);
Color fruit(const Place& place);
Color city_night(const Place& place);
Color brick_wall(const Place& place);
Color poppies(const Place& place);
Color sailing_boats(const Place& place);
Color street_lights(const Place& place);
Color milky_way(const Place& place);
Color dunes(const Place& place);
Color balloons(const Place& place);
Color misty_forest(const Place& place);
Color stained_glass(const Place& place);

/// The 24 patches of the colour chart, six in a row from the top left, as the published sRGB values of the
/// X-Rite ColorChecker Classic.
inline constexpr std::array<std::uint32_t, 24> chart_colors = {
    0x735244, 0xC29682, 0x627A9D, 0x576C43, 0x8580B1, 0x67BDAA, 0xD67E2C, 0x505BA6,
    0xC15A63, 0x5E3C6C, 0x9DBC40, 0xE0A32E, 0x383D96, 0x469449, 0xAF363C, 0xE7C71F,
    0xBB5695, 0x0885A1, 0xF3F3F2, 0xC8C8C8, 0xA0A0A0, 0x7A7A79, 0x555555, 0x343434};

/// The middle of a patch in the colour chart scene.
Place chart_patch_center(int index, float aspect);
/// Half the side of a patch.
inline constexpr float chart_patch_radius = 0.06f;

}  // namespace sample_photos
