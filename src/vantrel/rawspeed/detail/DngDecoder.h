#pragma once

#include "vantrel/rawspeed/RawParser.h"
#include "vexif/tiff.h"

namespace rawspeed {

/// Takes mosaics of red, green and blue on a square grid, and linear images of these three. Leaves the colours to the
/// file's EXIF record. The file must have a first directory.
std::unique_ptr<RawDecoder> make_dng_decoder(const vexif::tiff::File& file, ReadRawHeader* read_header);

}  // namespace rawspeed
