#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "vantrel/common/Result.h"

namespace vantrel::ds {

/// Raw data that lies uncompressed in a TIFF file, in tiles or in one strip after another.
struct UncompressedTiles {
    /// Of the list of the tiles' offsets, or of the samples themselves if one tile covers the image.
    std::uint64_t offset = 0;
    bool big_endian = false;
    int tile_width = 0;
    int tile_height = 0;
    /// 1 to 16.
    int bits = 16;
    int samples_per_pixel = 1;
};

/// Where the samples go. Strides are in samples.
struct SampleRows {
    std::uint16_t* first;
    int width;
    int height;
    std::ptrdiff_t pixel_stride;
    std::ptrdiff_t row_stride;
};

/// Reads on all workers that have nothing else to do. `curve` turns stored samples into those wanted.
Result<void> read_uncompressed_tiles(std::span<const std::byte> file, const UncompressedTiles& tiles,
                                     std::span<const std::uint16_t, 65536> curve, SampleRows rows);

}  // namespace vantrel::ds
