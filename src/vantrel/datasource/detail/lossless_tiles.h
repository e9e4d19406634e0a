#pragma once

#include "vantrel/datasource/detail/uncompressed_tiles.h"

namespace vantrel::ds {

/// Raw data that lies in a TIFF file in tiles, each of them a lossless JPEG.
struct LosslessTiles {
    /// Of the list of the tiles' offsets, or of the tile itself if there is only one.
    std::uint64_t offset = 0;
    bool is_single = false;
    bool big_endian = false;
    int tile_width = 0;
    int tile_height = 0;
};

/// Reads the tiles on all workers that have nothing else to do. `curve` turns stored samples into those wanted.
Result<void> read_lossless_tiles(std::span<const std::byte> file, const LosslessTiles& tiles,
                                 std::span<const std::uint16_t, 65536> curve, SampleRows rows);

}  // namespace vantrel::ds
