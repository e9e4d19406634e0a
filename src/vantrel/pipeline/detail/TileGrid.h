#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "vantrel/jrs/ResRef.h"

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

/// A tile of the denoiser.
struct ImageTileData : TilePosition {
    explicit ImageTileData(const TilePosition& position) : TilePosition(position) {
        filter_index.setup("tile_filter_index");
        denoised.setup("tile_denoised");
    }

    /// The tile's part of the filter indices is written.
    jrs::WeakResRef<jrs::Signal> filter_index;
    /// The tile's part of the denoised level is written.
    jrs::WeakResRef<jrs::Signal> denoised;
};

/// A tile on its way into the source texture.
struct DenoisingTile : TilePosition {
    explicit DenoisingTile(const TilePosition& position) : TilePosition(position) { uploaded.setup("uploaded"); }

    /// The texture holds the denoised tile.
    jrs::WeakResRef<jrs::Signal> uploaded;
    /// Keeps the signal from the moment the upload is scheduled.
    jrs::ResRef<jrs::Signal> uploaded_ref;
};

/// Cuts a level of detail into tiles of one size, with smaller ones at the right and the bottom edge.
template <typename Tile>
class TileGrid {
public:
    /// Starts with fresh tiles; the old ones go.
    void init(int lod, int width, int height, int tile_width, int tile_height) {
        clear();
        width_ = width;
        height_ = height;
        tile_width_ = tile_width;
        tile_height_ = tile_height;
        cols_ = (width + tile_width - 1) / tile_width;
        rows_ = (height + tile_height - 1) / tile_height;
        tiles_.reserve(static_cast<std::size_t>(rows_) * static_cast<std::size_t>(cols_));
        for (int row = 0; row < rows_; ++row) {
            for (int col = 0; col < cols_; ++col) {
                const int x = col * tile_width, y = row * tile_height;
                tiles_.emplace_back(TilePosition{.x = x,
                                                 .y = y,
                                                 .w = std::min(tile_width, width - x),
                                                 .h = std::min(tile_height, height - y),
                                                 .col = col,
                                                 .row = row,
                                                 .lod = lod});
            }
        }
    }
    void clear() { tiles_.clear(); }
    bool is_initialized() const { return !tiles_.empty(); }

    /// Of the level.
    int width() const { return width_; }
    int height() const { return height_; }
    /// Of all tiles but those at the edges.
    int tile_width() const { return tile_width_; }
    int tile_height() const { return tile_height_; }
    int rows() const { return rows_; }
    int cols() const { return cols_; }

    /// Row by row.
    std::vector<Tile>& tiles() { return tiles_; }
    const std::vector<Tile>& tiles() const { return tiles_; }
    Tile& at(int col, int row) { return tiles_[static_cast<std::size_t>(row * cols_ + col)]; }

private:
    int width_ = 0;
    int height_ = 0;
    int tile_width_ = 0;
    int tile_height_ = 0;
    int rows_ = 0;
    int cols_ = 0;
    std::vector<Tile> tiles_;
};

}  // namespace vantrel::pipeline
