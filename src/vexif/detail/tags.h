#pragma once

#include "vexif/ExifData.h"
#include "vexif/tiff.h"

namespace vexif::detail {

/// Stores the entry in the record if it is one of the record's tags. The first usable value of a tag stays.
void read_tag(ExifData& exif, const tiff::Entry& entry);

/// The same for the tags of a single image. `base` is where the entry's offsets count from, in the file.
/// Returns true when the entry is one of these tags.
bool read_image_tag(Image& image, const tiff::Entry& entry, std::uint64_t base);

/// For maker notes, which keep these under tags of their own.
void read_lens_model(ExifData& exif, const tiff::Entry& entry);
void read_lens_specification(ExifData& exif, const tiff::Entry& entry);

/// Adds fractions of a second and time zones to the dates. EXIF keeps them in tags of their own.
void complete_dates(ExifData& exif, const tiff::Directory& exif_directory);

}  // namespace vexif::detail
