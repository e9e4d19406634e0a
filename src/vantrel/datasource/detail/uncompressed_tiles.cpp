#include "vantrel/datasource/detail/uncompressed_tiles.h"

#include <HalideRuntime.h>

#include <algorithm>
#include <cstring>
#include <vector>

namespace vantrel::ds {
namespace {

std::uint32_t read_number(std::span<const std::byte> bytes, bool big_endian) {
    std::uint32_t value = 0;
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        value = value << 8 | std::to_integer<std::uint32_t>(bytes[big_endian ? i : bytes.size() - 1 - i]);
    }
    return value;
}

/// 16-bit samples follow the file's byte order; others are packed from the highest bit.
void unpack_row(const std::byte* packed, const UncompressedTiles& tiles, std::span<std::uint16_t> samples) {
    if (tiles.bits == 16) {
        std::memcpy(samples.data(), packed, samples.size_bytes());
        if (!tiles.big_endian) return;
        for (auto& sample : samples) sample = static_cast<std::uint16_t>(sample << 8 | sample >> 8);
        return;
    }
    std::uint32_t pending = 0;
    int pending_bits = 0;
    for (auto& sample : samples) {
        for (; pending_bits < tiles.bits; pending_bits += 8) {
            pending = pending << 8 | std::to_integer<std::uint32_t>(*packed++);
        }
        pending_bits -= tiles.bits;
        sample = static_cast<std::uint16_t>(pending >> pending_bits & ((1u << tiles.bits) - 1));
    }
}

/// Some rows of a tile: what one worker reads at a time.
struct Rows {
    const std::byte* packed;
    int left;
    int top;
    int width;
    int height;
};

void read_rows(const Rows& part, std::uint64_t row_bytes, const UncompressedTiles& tiles,
               std::span<const std::uint16_t, 65536> curve, const SampleRows& rows) {
    std::vector<std::uint16_t> unpacked(static_cast<std::size_t>(part.width * tiles.samples_per_pixel));
    for (int y = 0; y < part.height; ++y) {
        unpack_row(part.packed + row_bytes * static_cast<std::uint64_t>(y), tiles, unpacked);
        std::uint16_t* pixel = rows.first + (part.top + y) * rows.row_stride + part.left * rows.pixel_stride;
        for (auto sample = unpacked.begin(); sample != unpacked.end(); pixel += rows.pixel_stride) {
            for (int i = 0; i < tiles.samples_per_pixel; ++i) pixel[i] = curve[*sample++];
        }
    }
}

}  // namespace

Result<void> read_uncompressed_tiles(std::span<const std::byte> file, const UncompressedTiles& tiles,
                                     std::span<const std::uint16_t, 65536> curve, SampleRows rows) {
    const auto failure = [](const char* reason) {
        return Error{.context = "data_source", .message = "The photo's tiles cannot be read.", .reason = reason};
    };
    if (tiles.tile_width < 1 || tiles.tile_height < 1 || tiles.bits < 1 || tiles.bits > 16) {
        return failure("Their size is impossible.");
    }
    constexpr int rows_at_a_time = 64;
    const auto samples_per_tile_row =
        static_cast<std::uint64_t>(tiles.tile_width) * static_cast<std::uint64_t>(tiles.samples_per_pixel);
    const std::uint64_t row_bytes = (samples_per_tile_row * static_cast<std::uint64_t>(tiles.bits) + 7) / 8;
    const bool single = tiles.tile_width >= rows.width && tiles.tile_height >= rows.height;
    std::uint64_t table = tiles.offset;
    std::vector<Rows> parts;
    for (int top = 0; top < rows.height; top += std::min(tiles.tile_height, rows.height)) {
        for (int left = 0; left < rows.width; left += std::min(tiles.tile_width, rows.width)) {
            if (table > file.size() || file.size() - table < 4) return failure("The list of tiles ends too early.");
            const std::uint64_t tile = single ? table : read_number(file.subspan(table, 4), tiles.big_endian);
            table += 4;
            const int height = std::min(tiles.tile_height, rows.height - top);
            const int width = std::min(tiles.tile_width, rows.width - left);
            const std::uint64_t size = row_bytes * static_cast<std::uint64_t>(height);
            if (tile > file.size() || file.size() - tile < size) return failure("A tile lies outside the file.");
            for (int y = 0; y < height; y += rows_at_a_time) {
                parts.push_back({file.data() + tile + row_bytes * static_cast<std::uint64_t>(y), left, top + y, width,
                                 std::min(rows_at_a_time, height - y)});
            }
        }
    }

    auto read = [&](int index) { read_rows(parts[static_cast<std::size_t>(index)], row_bytes, tiles, curve, rows); };
    const auto call = [](void*, int index, std::uint8_t* closure) {
        (*reinterpret_cast<decltype(read)*>(closure))(index);
        return 0;
    };
    halide_do_par_for(nullptr, call, 0, static_cast<int>(parts.size()), reinterpret_cast<std::uint8_t*>(&read));
    return {};
}

}  // namespace vantrel::ds
