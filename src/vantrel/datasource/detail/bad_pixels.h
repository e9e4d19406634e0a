#pragma once

#include "vantrel/datasource/detail/decoded.h"

namespace vantrel::ds {

/// Replaces each bad sample of the mosaic's picture by a mean of the good ones of its colour around it.
void fixBadPixels(const DecodedFrame& frame, const image_processing::CfaLayout& cfa);

/// The same for samples that stand out as no light can make them. Takes a pass over the photo, and is worth it where it
/// is shown in full. An unsupported layout stands for a sensor without filters.
void repair_stuck_pixels(const DecodedFrame& frame, const image_processing::CfaLayout& cfa, const SensorLevels& levels);

}  // namespace vantrel::ds
