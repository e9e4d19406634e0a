#include "vantrel/pipeline/detail/TileGrid.h"

#include <gtest/gtest.h>

#include "vantrel/jrs/JobSystem.h"

namespace vantrel::pipeline {
namespace {

TEST(TileGrid, covers_the_level_with_smaller_tiles_at_its_edges) {
    TileGrid<ImageTileData> grid;
    EXPECT_FALSE(grid.is_initialized());
    grid.init(2, 257, 100, 129, 100);
    ASSERT_EQ(grid.cols(), 2);
    ASSERT_EQ(grid.rows(), 1);
    const ImageTileData& last = grid.at(1, 0);
    EXPECT_EQ(last.x, 129);
    EXPECT_EQ(last.w, 128);
    EXPECT_EQ(last.h, 100);
    EXPECT_EQ(last.col, 1);
    EXPECT_EQ(last.lod, 2);
}

TEST(TileGrid, lets_the_signals_of_old_tiles_go) {
    jrs::JobSystem jobs(0);
    TileGrid<DenoisingTile> grid;
    grid.init(0, 10, 10, 10, 10);
    auto& tile = grid.at(0, 0);
    tile.uploaded_ref = tile.uploaded.acquire(jobs, true).ref;
    const jrs::WeakResRef<jrs::Signal> remembered(tile.uploaded_ref);
    grid.init(0, 10, 10, 5, 5);
    EXPECT_FALSE(remembered.lock());
    EXPECT_EQ(grid.tiles().size(), 4u);
}

}  // namespace
}  // namespace vantrel::pipeline
