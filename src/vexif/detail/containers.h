#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace vexif::detail {

/// A stretch of a file. Offsets and lengths come from the file itself, so every part is cut to what is really there.
struct Section {
    std::span<const std::byte> bytes;
    /// Where the bytes start in the file.
    std::uint64_t offset = 0;

    Section part(std::uint64_t start, std::uint64_t length) const;
};

struct Size {
    std::int32_t width = 0;
    std::int32_t height = 0;
};

struct JpegParts {
    /// Begins with the TIFF header.
    std::optional<Section> exif;
    std::optional<Size> frame_size;
};

/// The EXIF segment and the frame header of a JPEG file. Reads no image data.
JpegParts find_jpeg_parts(const Section& jpeg);

struct RafParts {
    Section jpeg;
    std::optional<Size> raw_size;
};

/// The preview, which holds the EXIF data, and the size of the raw image of a Fujifilm RAF file.
RafParts find_raf_parts(const Section& file);

/// Each begins with a TIFF header of its own; an absent one is empty.
struct Cr3Parts {
    Section ifd0;
    Section exif;
    Section gps;
    Section maker_note;
};

/// The metadata boxes of a Canon CR3 file.
Cr3Parts find_cr3_parts(const Section& file);

}  // namespace vexif::detail
