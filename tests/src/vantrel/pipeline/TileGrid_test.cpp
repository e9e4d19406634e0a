#include "vantrel/pipeline/detail/TileGrid.h"

#include <gtest/gtest.h>

namespace vantrel::pipeline {
namespace {

TEST(TileGrid, covers_the_level_with_smaller_tiles_at_its_edges) {
    TileGrid<TilePosition> grid(2, 257, 100, 129);
    ASSERT_EQ(grid.cols(), 2);
    ASSERT_EQ(grid.rows(), 1);
    const TilePosition& last = grid.at(1, 0);
    EXPECT_EQ(last.x, 129);
    EXPECT_EQ(last.w, 128);
    EXPECT_EQ(last.h, 100);
    EXPECT_EQ(last.col, 1);
    EXPECT_EQ(last.lod, 2);
}

}  // namespace
}  // namespace vantrel::pipeline
