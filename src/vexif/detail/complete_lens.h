#pragma once

#include "vexif/ExifData.h"

namespace vexif::detail {

/// Names the lens by the maker's lens number where the file has no name for it, or marks that several lenses fit.
void complete_lens(ExifData& exif);

}  // namespace vexif::detail
