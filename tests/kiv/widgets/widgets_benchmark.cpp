#include <benchmark/benchmark.h>

#include <filesystem>
#include <fstream>

#include "kiv/layout/GridLayout.h"
#include "kiv/widgets/Combobox.h"
#include "kiv/widgets/Label.h"
#include "kiv/widgets/Scroller.h"
#include "kiv/widgets/Slider.h"
#include "kiv/widgets/detail/folder_listing.h"
#include "tests/TemporaryFolder.h"
#include "tests/kiv/TestInterface.h"

namespace kiv {
namespace {

namespace fs = std::filesystem;

/// What follows each step of a drag in a panel of 60 sliders, half of them with coloured tracks.
void step_of_a_drag(benchmark::State& state) {
    TestInterface ui({320, 1200});
    auto* const list =
        ui.place<Scroller>({{0, 0}, {320, 1200}}, ScrollMode::none, ScrollMode::natural)->add<Container>();
    for (int i = 0; i < 60; ++i) {
        list->add<Label>("Setting " + std::to_string(i));
        auto* const slider = list->add<Slider>();
        slider->max = 10;
        slider->min = 0;
        if (i % 2 == 0) slider->set_background_color_oklch_hue_gradient(0.7F);
    }
    list->layout_strategy = make_grid_layout({.cols = 2, .rows = 60, .spacing = {6, 6}, .flexible_x = true});
    ui.gui.request_relayout();
    ui.frame();
    ui.press({250, 40});
    float x = 250;
    for (auto _ : state) {
        x = x == 250 ? 260 : 250;
        ui.move({x, 40});
        ui.frame();
    }
}
BENCHMARK(step_of_a_drag)->Unit(benchmark::kMicrosecond);

void opening_a_list_of_1500_lenses(benchmark::State& state) {
    TestInterface ui({800, 600});
    auto& combobox = *ui.place<Combobox>({{10, 10}, {300, 40}});
    for (int i = 0; i < 1500; ++i) combobox.add_option("Lens " + std::to_string(i) + " mm f/2.8");
    for (auto _ : state) {
        ui.click({20, 20});
        ui.frame();
        combobox.close_list();
    }
}
BENCHMARK(opening_a_list_of_1500_lenses)->Unit(benchmark::kMillisecond);

void reading_a_folder_of_5000_photos(benchmark::State& state) {
    const TemporaryFolder folder;
    fs::create_directory(folder / "export");
    for (int i = 0; i < 5000; ++i) std::ofstream(folder / (std::to_string(i) + ".nef"));
    for (auto _ : state) benchmark::DoNotOptimize(list_folder(folder, false));
}
BENCHMARK(reading_a_folder_of_5000_photos)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace kiv
