#include <gmock/gmock.h>

#include <stdexcept>
#include <utility>

#include "kiv/layout/GridLayout.h"
#include "kiv/widgets/Fill.h"
#include "tests/kiv/TestInterface.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

std::vector<float> widths(const Container& container) {
    std::vector<float> result;
    for (const ComponentPtr& child : container.children) result.push_back(child->size.x);
    return result;
}

TEST(GridLayout, shares_the_width_by_weight_within_the_limits) {
    struct Column {
        float size;
        float weight;
        float max = 1000;
    };
    const struct {
        const char* name;
        float container;
        bool flexible;
        std::vector<Column> columns;
        std::vector<float> expected;
    } cases[] = {
        {"growth by weight", 108, true, {{50, 1}, {50, 3}}, {52, 56}},
        {"may not grow", 110, false, {{50, 1}, {50, 3}}, {50, 50}},
        {"weight 0 stays", 200, true, {{50, 0}, {50, 1}}, {50, 150}},
        {"the rest when one is at its limit", 300, true, {{50, 1, 60}, {50, 1}, {50, 1}}, {60, 120, 120}},
        {"rounding keeps the sum", 101, true, {{20, 1}, {20, 1}, {20, 1}, {20, 1}}, {25, 26, 25, 25}},
        {"no shrinking below the minimum", 60, true, {{50, 1}, {50, 1}}, {50, 50}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        TestInterface ui({c.container, 100});
        std::vector<float> weights;
        for (const Column& column : c.columns) {
            auto* const child = ui.root().add<Fill>(Vector2f{column.size, 10});
            child->max_size.x = column.max;
            weights.push_back(column.weight);
        }
        ui.root().layout_strategy = make_grid_layout(
            {.cols = static_cast<int>(c.columns.size()), .flexible_x = c.flexible, .col_weights = weights});
        ui.frame();
        EXPECT_THAT(widths(ui.root()), ElementsAreArray(c.expected));
    }
}

TEST(GridLayout, places_spans_gaps_and_proportions) {
    TestInterface ui({320, 230});
    ui.root().layout_strategy = make_grid_layout({.cols = 2,
                                                  .rows = 2,
                                                  .padding = {5, 10, 5, 10},
                                                  .spacing = {20, 20},
                                                  .flexible_x = true,
                                                  .flexible_y = true,
                                                  .cells = {{.col = 0, .row = 1, .colspan = 2}}});
    ui.root().add_child(nullptr);
    auto* const wide = ui.root().add<Fill>(Vector2f{10, 10});
    wide->aspect = 2;
    auto* const spanning = ui.root().add<Fill>(Vector2f{300, 10});
    ui.root().insert_child(-2, std::make_unique<Fill>(Vector2f{10, 10}));
    ui.root().remove_child(ui.root().children[1].get());
    ui.frame();
    EXPECT_EQ(spanning->position.x, 10);
    EXPECT_EQ(spanning->size.x, 300);
    EXPECT_EQ(wide->size.x, 2 * wide->size.y);
    EXPECT_EQ(wide->position.x + wide->size.x, 310);
    EXPECT_EQ(spanning->position.y + spanning->size.y, 225);
}

TEST(GridLayout, refuses_bad_tracks_and_forgets_cells_of_removed_ones) {
    GridLayout grid(3, 3);
    EXPECT_THROW(grid.set_col_weight(-1, 1), std::out_of_range);
    EXPECT_THROW(grid.set_row_weight(3, 1), std::out_of_range);
    EXPECT_THROW(grid.set_col_weight(0, -0.5F), std::out_of_range);
    grid.add_cell(0, 0, 1, 2);
    grid.add_cell(0, 2, 3, 1);
    grid.remove_row(1);
    EXPECT_EQ(grid.find_cell(0, 0), nullptr);
    ASSERT_NE(grid.find_cell(0, 1), nullptr);
    EXPECT_EQ(grid.find_cell(0, 1)->colspan, 3);
}

TEST(GridLayout, takes_and_drops_tracks) {
    GridLayout grid(1, 2);
    grid.insert_col(0, 3);
    EXPECT_EQ(grid.add_cols(1), 3);
    EXPECT_EQ(std::as_const(grid).tracks(Axis::x).front().weight, 3);
    EXPECT_EQ(std::as_const(grid).tracks(Axis::x).back().weight, 1);
    EXPECT_THROW(grid.insert_col(4, 1), std::out_of_range);
    EXPECT_EQ(grid.add_rows(-5), 0);
    for (const auto clear : {&GridLayout::clear_cols, &GridLayout::clear_rows}) {
        grid.add_cell(0, 0, 2, 1);
        (grid.*clear)();
        EXPECT_TRUE(grid.cells().empty());
    }
    EXPECT_EQ(grid.cols(), 0);
}

TEST(StackingLayout, gives_all_children_the_room_inside_the_corners) {
    TestInterface ui({200, 100});
    auto* const box = ui.root().add<Container>();
    box->flags.rounding = 2;
    auto* const small = box->add<Fill>(Vector2f{10.2F, 10});
    auto* const large = box->add<Fill>(Vector2f{50, 10});
    ui.frame();
    EXPECT_EQ(box->layout_min, (Vector2f{62, 22}));
    EXPECT_EQ(small->position, (Vector2f{6, 6}));
    EXPECT_EQ(small->size, (Vector2f{188, 88}));
    EXPECT_EQ(large->size, small->size);
}

TEST(Layout, runs_once_for_each_request_and_then_the_callbacks) {
    TestInterface ui;
    ui.frame();
    std::vector<std::string> calls;
    ui.gui.after_layout = [&] { calls.emplace_back("after"); };
    ui.gui.post_layout.push_back([&] {
        calls.emplace_back("first");
        ui.gui.post_layout.push_back([&] { calls.emplace_back("second"); });
    });
    ui.frame();
    EXPECT_TRUE(calls.empty());
    ui.gui.request_relayout();
    ui.frame();
    ui.frame();
    EXPECT_THAT(calls, ElementsAre("first", "second", "after"));
}

}  // namespace
}  // namespace kiv
