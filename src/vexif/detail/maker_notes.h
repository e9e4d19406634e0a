#pragma once

#include "vexif/ExifData.h"
#include "vexif/detail/containers.h"
#include "vexif/tiff.h"

namespace vexif::detail {

inline constexpr std::uint16_t tag_maker_note = 0x927C;

/// Reads the notes of Nikon and Canon, which it knows by the note's first bytes or by the record's make. `tiff` is the
/// structure that `note` belongs to.
void read_maker_note(ExifData& exif, const Section& tiff, const tiff::Entry& note);

/// Canon's notes as a directory of their own, as CR3 files hold them.
void read_canon_note(ExifData& exif, const tiff::Directory& note);

}  // namespace vexif::detail
