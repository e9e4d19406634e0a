#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "vantrel/rawspeed/RawImage.h"

namespace rawspeed {

/// The mosaic that a stream holds, as its file describes it.
struct Vc5Mosaic {
    /// Even, and at least 34 in both directions.
    Point size;
    /// The first row has green and blue filters, and not red and green ones.
    bool begins_with_green = false;
    /// Bits of a sample in linear light; at most 16.
    int bits = 14;
};

/// Decompresses what GoPro's cameras write: wavelets after SMPTE ST 2073, "VC-5". Fills `samples` with the whole
/// mosaic, row after row. Uses the workers that have nothing else to do. Throws a RawDecoderException when the stream
/// is damaged or of an unknown kind. Other bytes may follow it.
void decompress_vc5(std::span<const std::byte> stream, const Vc5Mosaic& mosaic, std::span<std::uint16_t> samples);

}  // namespace rawspeed
