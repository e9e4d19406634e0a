#pragma once

#include <functional>

namespace color {

enum Default_Gamma_Ramp : int {
    GAMMA_RAMP_LINEAR = 0,
    GAMMA_RAMP_SRGB = 1,
    GAMMA_RAMP_L_STAR = 2,
    GAMMA_RAMP_1_8 = 3,
    GAMMA_RAMP_2_0 = 4,
    GAMMA_RAMP_2_2 = 5,
    GAMMA_RAMP_2_4 = 6,
    GAMMA_RAMP_2_8 = 7,
};

/// A transfer curve from linear light to display values, or with `inverse` from display values to linear light. The
/// power curves turn negative values into 0. Any thread may call the returned function.
std::function<double(double)> createGammaRamp(Default_Gamma_Ramp ramp, bool inverse);

}  // namespace color
