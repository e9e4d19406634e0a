#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "vantrel/common/log.h"
#include "vantrel/common/type_name.h"

namespace vantrel::pipeline {

/// Where a tile lies in its level of detail.
struct TilePosition {
    std::int32_t x = 0;
    std::int32_t y = 0;
    std::int32_t w = 0;
    std::int32_t h = 0;
    std::int32_t col = 0;
    std::int32_t row = 0;
    std::int32_t lod = 0;
};

/// Cuts a level of detail into squares of one size, with smaller ones at the right and the bottom edge.
template <typename Tile>
class TileGrid {
public:
    TileGrid(int lod, int width, int height, int tile_size)
        : width_(width),
          height_(height),
          rows_((height + tile_size - 1) / tile_size),
          cols_((width + tile_size - 1) / tile_size) {
        if (auto& log = log::denoise(); log.should_log(spdlog::level::debug)) {
            log.debug("TileGrid<{}>: init(lod={}, w={}, h={}, tw={}, th={})", pretty_type_name(typeid(Tile)), lod,
                      width, height, tile_size, tile_size);
        }
        tiles_.reserve(static_cast<std::size_t>(rows_) * static_cast<std::size_t>(cols_));
        for (int row = 0; row < rows_; ++row) {
            for (int col = 0; col < cols_; ++col) {
                const int x = col * tile_size, y = row * tile_size;
                tiles_.emplace_back(TilePosition{.x = x,
                                                 .y = y,
                                                 .w = std::min(tile_size, width - x),
                                                 .h = std::min(tile_size, height - y),
                                                 .col = col,
                                                 .row = row,
                                                 .lod = lod});
            }
        }
    }

    /// The size of the level.
    int width() const { return width_; }
    int height() const { return height_; }
    int rows() const { return rows_; }
    int cols() const { return cols_; }

    /// Row by row.
    std::vector<Tile>& tiles() { return tiles_; }
    Tile& at(int col, int row) { return tiles_[static_cast<std::size_t>(row * cols_ + col)]; }

private:
    int width_ = 0;
    int height_ = 0;
    int rows_ = 0;
    int cols_ = 0;
    std::vector<Tile> tiles_;
};

}  // namespace vantrel::pipeline
