#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace gfx {

/// Layout of a texel. Numbers without a letter are unsigned and read as 0 to 1 in shaders, F marks floats.
enum class TextureFormat : std::uint8_t {
    None,
    R8,
    R16,
    R16F,
    R32F,
    RG8,
    RG16,
    RG16F,
    RG32F,
    RGBA8,
    /// The bytes of RGBA8 in the order blue, green, red, alpha.
    BGRA8,
    /// Red in the low 10 bits of a 32-bit word, alpha in the top 2.
    RGB10A2,
    RGBA16,
    RGBA16F,
    RGBA32F,
};

/// 0 for None.
std::int32_t bytes_per_pixel(TextureFormat format);

/// "RGBA8"; "None" for None.
std::string_view name_of(TextureFormat format);

struct TextureSize {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    /// Slices of a 3D texture; 0 makes a 2D texture.
    std::uint32_t depth = 0;

    friend constexpr bool operator==(const TextureSize&, const TextureSize&) = default;
};

/// Each level has half the extents of the one before, rounded down; the last is the first with an extent of 1.
std::uint32_t mip_count(const TextureSize& size);
TextureSize mip_size(const TextureSize& size, std::uint32_t mip);

/// The bytes of one level without gaps.
std::size_t size_bytes(const TextureSize& size, TextureFormat format);

/// What a texture is used for besides being sampled; combine with |.
enum TextureFlags : std::uint64_t {
    RenderTarget = 0x1000000000,
    /// Only for RGBA8 and BGRA8. The texels are sRGB-encoded, but shaders read and write linear values.
    Srgb = 0x0000200000000000,
    /// Compute programs write it as an image.
    ComputeWrite = 0x0000100000000000,
};

}  // namespace gfx
