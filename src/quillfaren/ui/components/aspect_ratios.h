#pragma once

#include <array>

namespace quillfaren::ui::components {

/// A shape that the crop can be held to: an entry of the aspect-ratio list, and values of
/// vantrel::CropParameters::aspect_ratio.
struct AspectRatio {
    const char* label;
    double upright;
    /// Width and height exchanged.
    double flipped;
};

inline constexpr std::array<AspectRatio, 7> aspect_ratios{{{"Original", -1, -2},
                                                           {"1:1 Square", 1, 1},
                                                           {"3:2", 1.5, 2.0 / 3},
                                                           {"4:3", 4.0 / 3, 0.75},
                                                           {"5:4", 1.25, 0.8},
                                                           {"16:9", 16.0 / 9, 0.5625},
                                                           {"21:9", 7.0 / 3, 3.0 / 7}}};

}  // namespace quillfaren::ui::components
