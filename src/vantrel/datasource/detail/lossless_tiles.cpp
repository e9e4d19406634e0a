#include "vantrel/datasource/detail/lossless_tiles.h"

#include <HalideRuntime.h>

#include <algorithm>

#include "vantrel/datasource/detail/LosslessJpegReader.h"

namespace vantrel::ds {
namespace {

struct Tile {
    std::span<const std::byte> jpeg;
    /// Where it belongs; it may reach beyond the right and lower edge.
    int left;
    int top;
};

/// The samples fill the tile row by row, whatever the JPEG takes for its own width.
bool read_tile(const Tile& tile, const LosslessTiles& tiles, std::span<const std::uint16_t, 65536> curve,
               const SampleRows& rows) {
    auto reader = LosslessJpegReader::open(tile.jpeg);
    if (!reader) return false;
    const int width = std::min(tiles.tile_width, rows.width - tile.left);
    const int bottom = std::min(tile.top + tiles.tile_height, rows.height);
    int x = 0, y = tile.top;
    while (y < bottom) {
        auto samples = reader->read_row();
        if (samples.empty()) return false;
        while (!samples.empty() && y < bottom) {
            const int count =
                static_cast<int>(std::min<std::size_t>(samples.size(), static_cast<std::size_t>(tiles.tile_width - x)));
            std::uint16_t* target = rows.first + y * rows.row_stride + tile.left + x;
            const int visible = std::clamp(width - x, 0, count);
            std::transform(samples.begin(), samples.begin() + visible, target,
                           [&](std::uint16_t sample) { return curve[sample]; });
            samples = samples.subspan(static_cast<std::size_t>(count));
            x += count;
            if (x == tiles.tile_width) {
                x = 0;
                ++y;
            }
        }
    }
    return true;
}

/// Empty when the file has no sound list.
std::vector<Tile> list_tiles(std::span<const std::byte> file, const LosslessTiles& tiles, const SampleRows& rows) {
    if (tiles.is_single) {
        return tiles.offset < file.size() ? std::vector{Tile{file.subspan(tiles.offset), 0, 0}} : std::vector<Tile>{};
    }
    std::vector<Tile> list;
    std::uint64_t entry = tiles.offset;
    for (int top = 0; top < rows.height; top += tiles.tile_height) {
        for (int left = 0; left < rows.width; left += tiles.tile_width) {
            if (entry > file.size() || file.size() - entry < 4) return {};
            std::uint32_t offset = 0;
            for (std::size_t i = 0; i < 4; ++i) {
                offset = offset << 8 | std::to_integer<std::uint32_t>(file[entry + (tiles.big_endian ? i : 3 - i)]);
            }
            if (offset >= file.size()) return {};
            list.push_back({file.subspan(offset), left, top});
            entry += 4;
        }
    }
    return list;
}

}  // namespace

Result<void> read_lossless_tiles(std::span<const std::byte> file, const LosslessTiles& tiles,
                                 std::span<const std::uint16_t, 65536> curve, SampleRows rows) {
    const Error failure{.context = "data_source", .message = "The photo's compressed tiles cannot be read."};
    if (tiles.tile_width < 1 || tiles.tile_height < 1) return failure;
    const auto list = list_tiles(file, tiles, rows);
    if (list.empty()) return failure;
    auto read = [&](int index) {
        return read_tile(list[static_cast<std::size_t>(index)], tiles, curve, rows) ? 0 : -1;
    };
    const auto call = [](void*, int index, std::uint8_t* closure) {
        return (*reinterpret_cast<decltype(read)*>(closure))(index);
    };
    const int code =
        halide_do_par_for(nullptr, call, 0, static_cast<int>(list.size()), reinterpret_cast<std::uint8_t*>(&read));
    return code == 0 ? Result<void>() : failure;
}

}  // namespace vantrel::ds
