#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

namespace vantrel::ds {

struct SensorLevels {
    /// For red, green and blue, and for the green in the rows of blue.
    std::array<std::uint16_t, 4> black{};
    /// The value of a saturated sample, as far as file and camera tell.
    std::uint16_t white = 0;
    /// Where samples clip already, if that is below white; 0 otherwise.
    std::uint16_t early_clipping = 0;

    int highest_black() const { return std::ranges::max(black); }
};

}  // namespace vantrel::ds
