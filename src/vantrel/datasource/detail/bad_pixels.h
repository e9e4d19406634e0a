#pragma once

#include "vantrel/datasource/detail/decoded.h"

namespace vantrel::ds {

/// Replaces each bad sample of the mosaic's picture by a mean of the good ones of its colour around it.
void fixBadPixels(const DecodedFrame& frame, const image_processing::CfaLayout& cfa);

/// Does the same for stuck samples, which no file lists. Each is far brighter than all around it: no lens is sharp
/// enough for that. Reads the whole photo, which is only worth it at full size. An unsupported layout stands for a
/// sensor without filters.
void repair_stuck_pixels(const DecodedFrame& frame, const image_processing::CfaLayout& cfa, const SensorLevels& levels);

}  // namespace vantrel::ds
