#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "vexif/ExifData.h"

namespace rawspeed {

/// How a DNG file keeps floating-point samples, which programs write that merge several exposures.
struct FloatFormat {
    /// 16, 24 or 32.
    int bits = 16;
    /// The sample that stands for white.
    float white = 1;
    /// Of samples that lie side by side.
    vexif::ByteOrder byte_order = vexif::ByteOrder::little_endian;
    /// Otherwise a row begins with the highest bytes of all samples and ends with their lowest, and each byte is stored
    /// as its difference from the one so many places before. 0: they lie side by side.
    int difference_step = 0;

    void undo_differences(std::span<std::byte> row) const;
    /// Makes integers of a row's first samples: 0 of 0 and below, and 65535 of white and above.
    void convert(std::span<const std::byte> row, std::span<std::uint16_t> samples) const;
};

}  // namespace rawspeed
