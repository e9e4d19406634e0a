#pragma once

#include <cstddef>
#include <memory>
#include <span>

#include "vantrel/common/HalideBuffer.h"
#include "vantrel/common/Result.h"

/// Lossless JPEGs of 16-bit RGB images.
namespace quillfaren::lossless_jpeg {

/// Planar red, green and blue.
using Image = vantrel::HalideBuffer<std::uint16_t, 3>;

struct Compressed {
    std::unique_ptr<std::byte, void (*)(void*)> memory;
    std::size_t size_bytes = 0;

    std::span<const std::byte> bytes() const { return {memory.get(), size_bytes}; }
};

/// The image must be in main memory.
vantrel::Result<Compressed> compress(const Image& image);

/// Fails when the bytes hold an image of another size, or a damaged one.
vantrel::Result<Image> decompress(std::span<const std::byte> jpeg, int width, int height);

}  // namespace quillfaren::lossless_jpeg
