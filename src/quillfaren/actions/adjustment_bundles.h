#pragma once

#include <cstdint>

#include "vantrel/adjustments/AdjustmentsModel.h"

/// The sets of vantrel::adjustment_groups that the user copies or resets together. Highlight reconstruction, spot
/// healing, gradients and lens correction belong to none.
namespace quillfaren::adjustment_bundles {

using namespace vantrel::adjustment_groups;

inline constexpr std::uint64_t quality = raw_denoising | color_denoising | sharpening;
inline constexpr std::uint64_t color_correction = white_balance | base_exposure | white_level;
inline constexpr std::uint64_t crop = orientation | crop_rotation | crop_position;
inline constexpr std::uint64_t style = unused | contrast | saturation | color_balance | homomorphic_curve |
                                       homomorphic_filter | primary_calibration | smart_curve | hue_hue_curve |
                                       hue_saturation_curve | hue_lightness_curve;

}  // namespace quillfaren::adjustment_bundles
