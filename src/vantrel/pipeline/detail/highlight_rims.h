#pragma once

#include <cstdint>

#include "vantrel/common/HalideBuffer.h"

namespace vantrel::pipeline {

/// Holds a solved highlight field to what the rims of the burnt-out areas bear out.
///
/// Only where light rises gently until it clips does the rim tell the colour within. A white sky behind a red house is
/// not red, but that is where the solver ends up for lack of anything else; and it leaves the middle of a large area
/// without any colour. Afterwards the ratios are smooth and known everywhere, and channel 3 is the share of the nearby
/// rims that are gentle, less where the channels that are left within speak against them.
///
/// Field and photo have the same size and lie in main memory. Samples from `clipped_from` on count as clipped. Any
/// thread.
void hold_to_rims(HalideBuffer<float, 3>& field, const HalideBuffer<std::uint16_t, 3>& photo, float clipped_from);

}  // namespace vantrel::pipeline
