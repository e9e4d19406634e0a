#include "color/gamma_ramp.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>

namespace color {

namespace {

double encode_srgb(double x) { return x <= 0.0031308 ? 12.92 * x : 1.055 * std::pow(x, 1 / 2.4) - 0.055; }
double decode_srgb(double x) { return x <= 0.04045 ? x / 12.92 : std::pow((x + 0.055) / 1.055, 2.4); }

// CIE L*, as a share of 100.
constexpr double kappa = 903.3;
constexpr double linear_part_end = 8 / kappa;
double encode_l_star(double x) { return x <= linear_part_end ? kappa / 100 * x : 1.16 * std::cbrt(x) - 0.16; }
double decode_l_star(double x) { return x <= 0.08 ? 100 / kappa * x : std::pow((x + 0.16) / 1.16, 3); }

std::function<double(double)> power(double exponent) {
    return [exponent](double x) { return std::pow(std::max(x, 0.0), exponent); };
}

}  // namespace

std::function<double(double)> createGammaRamp(Default_Gamma_Ramp ramp, bool inverse) {
    const auto gamma = [inverse](double exponent) { return power(inverse ? exponent : 1 / exponent); };
    switch (ramp) {
        case GAMMA_RAMP_LINEAR:
            return [](double x) { return x; };
        case GAMMA_RAMP_SRGB:
            return inverse ? decode_srgb : encode_srgb;
        case GAMMA_RAMP_L_STAR:
            return inverse ? decode_l_star : encode_l_star;
        case GAMMA_RAMP_1_8:
            return gamma(1.8);
        case GAMMA_RAMP_2_0:
            return gamma(2.0);
        case GAMMA_RAMP_2_2:
            return gamma(2.2);
        case GAMMA_RAMP_2_4:
            return gamma(2.4);
        case GAMMA_RAMP_2_8:
            return gamma(2.8);
    }
    std::fprintf(stderr, "No gamma ramp has the number %d.\n", static_cast<int>(ramp));
    std::abort();
}

}  // namespace color
