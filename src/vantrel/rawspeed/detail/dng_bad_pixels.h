#pragma once

#include "vantrel/rawspeed/DngSamples.h"

namespace rawspeed {

/// What the opcodes FixBadPixelsConstant and FixBadPixelsList of a DNG file tell. The photo matters more than they do:
/// whatever is damaged or implausible in them is left out.
BadPixels read_bad_pixels(const DngSamples& stored);

}  // namespace rawspeed
