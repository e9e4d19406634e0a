#pragma once

#include <cstdint>

#include "vantrel/common/MemoryBuffer.h"

namespace quillfaren {

/// A picture in main memory: rows, columns, and the 4 or 8 bytes of a pixel, which are its red, green, blue and a value
/// that doesn't count, of 8 or 16 bits each.
using Pixels = vantrel::MemoryBuffer<std::uint8_t>;

}  // namespace quillfaren
