#include <benchmark/benchmark.h>

#include "kiv/layout/GridLayout.h"
#include "kiv/widgets/Button.h"
#include "kiv/widgets/Checkbox.h"
#include "kiv/widgets/Label.h"
#include "kiv/widgets/TextField.h"
#include "tests/kiv/TestInterface.h"

namespace kiv {
namespace {

/// One row of a panel: a label, a text field, a checkbox and two buttons.
void add_row(Container& panel, int number) {
    auto* const row = panel.add<Container>();
    row->add<Label>("Setting " + std::to_string(number));
    row->add<TextField>(std::to_string(number));
    row->add<Checkbox>("Active", number % 2 == 0);
    row->add<Button>("Reset");
    row->add<Button>("\U000F0207", "Copy");
    row->layout_strategy = make_grid_layout({.cols = 5, .spacing = {6, 6}, .flexible_x = true, .flexible_y = true});
}

/// Rows in columns of 50.
void fill(TestInterface& ui, int rows) {
    ui.root().layout_strategy = make_grid_layout({.cols = (rows + 49) / 50,
                                                  .padding = {10, 10, 10, 10},
                                                  .spacing = {20, 0},
                                                  .flexible_x = true,
                                                  .flexible_y = true});
    Container* column = nullptr;
    for (int i = 0; i < rows; ++i) {
        if (i % 50 == 0) {
            column = ui.root().add<Container>();
            column->layout_strategy = make_grid_layout({.rows = 50, .flexible_x = true, .flexible_y = true});
        }
        add_row(*column, i);
    }
}

void layout_of_10000_components(benchmark::State& state) {
    TestInterface ui({20000, 2000});
    fill(ui, 10000 / 6);
    ui.frame();
    for (auto _ : state) {
        ui.gui.request_relayout();
        ui.gui.layout(ui.context);
    }
}
BENCHMARK(layout_of_10000_components)->Unit(benchmark::kMillisecond);

void recording_a_panel_of_250_widgets(benchmark::State& state) {
    TestInterface ui({600, 2000});
    fill(ui, 50);
    ui.frame();
    for (auto _ : state) ui.frame();
}
BENCHMARK(recording_a_panel_of_250_widgets)->Unit(benchmark::kMillisecond);

void hovering_over_10000_components(benchmark::State& state) {
    TestInterface ui({20000, 2000});
    fill(ui, 10000 / 6);
    ui.frame();
    float x = 0;
    for (auto _ : state) {
        x = x < 19000 ? x + 37 : 10;
        ui.move({x, 700});
    }
}
BENCHMARK(hovering_over_10000_components)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace kiv
