#pragma once

#include <cstddef>
#include <vector>

#include "vexif/ExifData.h"

namespace vexif {

/// The record as a complete JPEG APP1 segment, ready to be written right after the start-of-image marker of an sRGB
/// picture.
///
/// Leaves out what describes the raw file and not the exported picture: strips, bit depths, colour matrices and maker
/// notes. Of the images only the first counts, with its orientation and, if it is JPEG, its size.
std::vector<std::byte> write_exif_app1(const ExifData& exif);

}  // namespace vexif
