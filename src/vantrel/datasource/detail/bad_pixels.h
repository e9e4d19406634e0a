#pragma once

#include "vantrel/datasource/detail/decoded.h"

namespace vantrel::ds {

/// Replaces each bad sample of the mosaic's picture by a mean of the good ones of its colour around it.
void fixBadPixels(const DecodedFrame& frame, const image_processing::CfaLayout& cfa);

}  // namespace vantrel::ds
