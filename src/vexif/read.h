#pragma once

#include <cstddef>
#include <cstdint>

#include "vexif/ExifData.h"
#include "vexif/ParseResult.h"

namespace vexif {

enum class FileType : std::uint32_t {
    unknown = 0,
    /// TIFF, DNG and the many raw formats built like TIFF: NEF, ARW, CR2, PEF, SRW, 3FR …
    tiff,
    panasonic_rw2,
    olympus_orf,
    jpeg,
    fujifilm_raf,
    canon_cr3,
};

/// Reads the EXIF record of a whole photo file, given as bytes in memory, usually a mapping. Touches only the pages
/// that hold the record. Any thread; never throws, whatever the bytes are.
///
/// A JPEG without EXIF gives a record with nothing but the image's size. `file_type` and `tiff_offset` may be null;
/// they receive what the file was recognised as and where the TIFF structure with the record begins (0 when there is
/// none).
ParseResult<ExifData> parse_exif_buffer(const std::byte* bytes, std::size_t size, FileType* file_type = nullptr,
                                        std::uint64_t* tiff_offset = nullptr) noexcept;

}  // namespace vexif
