#pragma once

#include <optional>

#include "vantrel/rawspeed/RawImage.h"
#include "vexif/tiff.h"

namespace rawspeed {

/// The directory that describes the raw image of a DNG file.
std::optional<vexif::tiff::Directory> find_raw_directory(const vexif::tiff::File& file);

/// The frame without the sensor's borders. Nothing when the file's figures don't fit into its frame.
std::optional<Area> read_active_area(const vexif::tiff::Directory& raw);

/// What the file's DefaultCrop leaves of the visible area. Without a DefaultCrop, or with one that reaches beyond the
/// active area, that is all of it.
Area crop_by_default(const vexif::tiff::Directory& raw, const Area& visible);

}  // namespace rawspeed
