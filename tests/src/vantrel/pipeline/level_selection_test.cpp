#include "vantrel/pipeline/detail/level_selection.h"

#include <gtest/gtest.h>

#include <limits>

namespace vantrel::pipeline {
namespace {

TEST(LevelSelection, follows_the_scale_of_the_view) {
    const struct {
        const char* name;
        double scale;
        int finest;
        std::array<int, 3> levels;
        float fraction;
    } cases[] = {
        {"pixel for pixel", 1, 0, {0, 1, 2}, 0},
        {"enlarged", 8, 0, {0, 1, 2}, 0},
        {"between two levels", 0.3, 0, {1, 2, 3}, 0.737F},
        {"finer than the view may be", 1, 2, {2, 3, 4}, 0},
        {"the last but one", 1.0 / 20, 0, {4, 5, 5}, 0.322F},
        {"beyond the coarsest", 0.001, 0, {5, 5, 5}, 0},
        {"no scale", 0, 1, {1, 2, 3}, 0},
        {"not a number", std::numeric_limits<double>::quiet_NaN(), 1, {1, 2, 3}, 0},
        {"endless", std::numeric_limits<double>::infinity(), 0, {0, 1, 2}, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto selection = select_levels(c.scale, c.finest, 5);
        EXPECT_EQ(selection.levels, c.levels);
        EXPECT_NEAR(selection.fraction, c.fraction, 0.001);
    }
}

}  // namespace
}  // namespace vantrel::pipeline
