#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>

#include "quillfaren/photo/EditSequence.h"
#include "quillfaren/ui/workspaces/GridWorkspace.h"
#include "tests/src/quillfaren/BenchmarkApplication.h"

/// How long a user waits for the thumbnails of a folder of edited raw files. Run it with tests/with_display.sh.
namespace quillfaren {
namespace {

namespace fs = std::filesystem;
using Clock = std::chrono::steady_clock;
using ui::components::EditTile;

std::vector<const EditTile*> tiles_with_render(Application& application) {
    std::vector<const EditTile*> tiles;
    const auto& grid = application.main_window().grid_workspace();
    const auto count = static_cast<int>(grid.photo_masonry->tiles().size());
    for (int i = 0; i < count && grid.photo_tile(i).shown; ++i) tiles.push_back(&grid.photo_tile(i));
    return tiles;
}

/// How long it took until the first thumbnail, and all that the Grid had asked for, were on screen.
struct Wait {
    double first_ms = 0;
    double window_ms = 0;
    /// Until all photos had their tiles.
    double folder_ms = 0;
};

enum class Opened : std::uint8_t { by_command_line, in_window };

Wait open_folder(const fs::path& folder, Opened opened) {
    auto begin = Clock::now();
    BenchmarkApplication all(opened == Opened::by_command_line ? folder : fs::path());
    Application& application = *all.application;
    if (opened == Opened::in_window) {
        all.run_for(300);
        begin = Clock::now();
        application.open_path(folder);
    }
    const auto wait_ms = [&](auto condition) {
        const auto shown_ns = all.show([&] { return condition(tiles_with_render(application)); });
        const auto shown = Clock::now() - std::chrono::nanoseconds(all.now_ns() - shown_ns);
        return std::chrono::duration<double, std::milli>(shown - begin).count();
    };
    Wait wait{wait_ms([](const auto& tiles) { return !std::ranges::all_of(tiles, &EditTile::is_rendering); }),
              wait_ms([](const auto& tiles) { return std::ranges::none_of(tiles, &EditTile::is_rendering); })};
    wait.folder_ms = wait_ms([&](const auto&) { return application.sequence()->is_complete(); });
    for (const EditTile* tile : tiles_with_render(application)) tile->edit->photo()->thumbdb_entry_offset_ref.wait();
    return wait;
}

double median(const std::vector<Wait>& waits, double Wait::*time) {
    std::vector<double> times;
    for (const Wait& wait : waits) times.push_back(wait.*time);
    std::ranges::sort(times);
    return times[times.size() / 2];
}

/// The time to the first thumbnail from the raw files, and as `window_ms` to all that the Grid has asked for.
void first_opening(benchmark::State& state) {
    const auto folder = folder_of_raw_files(state.range(0), Sidecars::typical);
    open_folder(folder, Opened::in_window);
    std::vector<Wait> waits;
    for (auto _ : state) {
        fs::remove(folder / "quillfaren.thumb_db");
        waits.push_back(open_folder(folder, Opened::in_window));
        state.SetIterationTime(waits.back().first_ms / 1000);
    }
    state.counters["window_ms"] = median(waits, &Wait::window_ms);
}
BENCHMARK(first_opening)->Arg(40)->Arg(10000)->Iterations(2)->Unit(benchmark::kMillisecond)->UseManualTime();

/// The time to the first thumbnail from the folder's database, for 40 photos and 10,000 by turns, and their `ratio`.
void second_opening(benchmark::State& state, Opened opened) {
    const auto small = folder_of_raw_files(40, Sidecars::typical),
               large = folder_of_raw_files(10000, Sidecars::typical);
    for (const auto& folder : {small, large}) open_folder(folder, opened);
    std::vector<Wait> of_small, of_large;
    for (auto _ : state) {
        of_small.push_back(open_folder(small, opened));
        of_large.push_back(open_folder(large, opened));
        state.SetIterationTime(of_large.back().first_ms / 1000);
    }
    const double first_of_40 = state.counters["first_of_40_ms"] = median(of_small, &Wait::first_ms);
    const double first_of_10000 = state.counters["first_of_10000_ms"] = median(of_large, &Wait::first_ms);
    state.counters["ratio"] = first_of_10000 / first_of_40;
    state.counters["all_of_10000_ms"] = median(of_large, &Wait::folder_ms);
    state.counters["window_of_40_ms"] = median(of_small, &Wait::window_ms);
    state.counters["window_of_10000_ms"] = median(of_large, &Wait::window_ms);
}
BENCHMARK_CAPTURE(second_opening, by_command_line, Opened::by_command_line)
    ->Iterations(5)
    ->Unit(benchmark::kMillisecond)
    ->UseManualTime();
BENCHMARK_CAPTURE(second_opening, in_window, Opened::in_window)
    ->Iterations(5)
    ->Unit(benchmark::kMillisecond)
    ->UseManualTime();

}  // namespace
}  // namespace quillfaren
