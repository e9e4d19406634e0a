#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "quillfaren/exif/load_exif.h"
#include "vexif/tiff.h"

/// Another way to an EXIF record: straight from the directories of a raw file, without the EXIF reader's care for
/// makers and containers. No caller in the program: photos go through load_exif_data.
namespace quillfaren {

/// Takes TIFF-based raw files and Canon's CRW; of the latter it knows only the image size. Sets its fields whether they
/// were set or not. The camera database is not consulted and may be null.
vantrel::Result<void> load_exif_data__rawspeed(std::span<const std::byte> file, ExifData& exif,
                                               const rawspeed::CameraMetaData* camera_metadata);

/// A file's directories, the root first. A tag is looked for in each in turn.
using TiffDirectories = std::vector<vexif::tiff::LinkedDirectory>;

/// The tag's first value, or `otherwise` when no directory has it.
std::uint32_t get_u32_or(const TiffDirectories& directories, std::uint16_t tag, std::uint32_t otherwise);
vexif::Rational get_rational_or(const TiffDirectories& directories, std::uint16_t tag, vexif::Rational otherwise);

/// Width and height of the largest image; zeros when there is none.
std::pair<std::uint32_t, std::uint32_t> image_size_from_tiff(const TiffDirectories& directories);

}  // namespace quillfaren
