#include <SDL3/SDL_events.h>
#include <benchmark/benchmark.h>

#include <algorithm>
#include <ctime>

#include "gfx/renderer.h"
#include "kiv/widgets/Scroller.h"
#include "quillfaren/EventBus.h"
#include "quillfaren/photo/EditSequence.h"
#include "quillfaren/plugins/bindings/DevelopBindings.h"
#include "quillfaren/ui/MainWindow.h"
#include "quillfaren/ui/workspaces/GridWorkspace.h"
#include "tests/src/quillfaren/BenchmarkApplication.h"

/// How smooth the Grid stays. Run it with tests/with_display.sh.
namespace quillfaren {
namespace {

/// The processor time of this thread, so that a busy machine gives the same figures.
double now_ms() {
    timespec time{};
    ::clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) * 1e-6;
}

/// The program with a folder in its Grid, and the pictures in sight.
class Browsing final : public BenchmarkApplication {
public:
    explicit Browsing(const std::filesystem::path& folder)
        : BenchmarkApplication(folder), grid(application->main_window().grid_workspace()) {
        show([&] { return application->sequence() && application->sequence()->is_complete(); });
        const int last = grid.photo_masonry->visible_tile_range().last;
        show([&] { return grid.photo_tile(last).shown && !grid.photo_tile(last).is_rendering(); });
    }

    ui::workspaces::GridWorkspace& grid;
};

/// One frame of scrolling by a notch of the wheel, with the new thumbnails that it brings. The folder must be so long
/// that its end isn't reached. `react_ms` is the time that the plugins take to react.
void scroll(benchmark::State& state) {
    Browsing all(folder_of_raw_files(state.range(0), Sidecars::typical));
    all.run_for(1000);
    double react_ms = 0, slowest_ms = 0;
    std::uint32_t textures = 0;
    for (auto _ : state) {
        const double begin = now_ms();
        all.grid.photo_scroller->scroll_by({0, 50});
        react_ms += now_ms() - begin;
        all.show([] { return true; });
        slowest_ms = std::max(slowest_ms, now_ms() - begin);
        textures = std::max(textures, gfx::statistics().textures);
    }
    state.counters["react_ms"] = benchmark::Counter(react_ms, benchmark::Counter::kAvgIterations);
    state.counters["slowest_ms"] = slowest_ms;
    state.counters["textures"] = textures;
}
BENCHMARK(scroll)->Arg(1000)->Arg(10000)->Iterations(200)->Unit(benchmark::kMillisecond);

/// The last of three frames in a row, with a rest before each row, as for a user who gives stars and looks at the
/// photos in between. The frames must not get slower with time.
void frame_between_rests(benchmark::State& state) {
    Browsing all(folder_of_raw_files(40));
    const auto show_frame = [&] { return all.show([] { return true; }); };
    double slowest = 0;
    for (auto _ : state) {
        all.run_for(500);
        show_frame();
        const auto begin = show_frame();
        const double time = BenchmarkApplication::seconds(show_frame() - begin);
        slowest = std::max(slowest, time);
        state.SetIterationTime(time);
    }
    state.counters["slowest_ms"] = 1000 * slowest;
}
BENCHMARK(frame_between_rests)->Iterations(100)->Unit(benchmark::kMillisecond)->UseManualTime();

/// AutoEdit of a whole folder, first with photos that have to be analysed, then once more. The counters are what the
/// main thread spends on the key and on the longest pass of its loop.
void auto_edit(benchmark::State& state) {
    Browsing all(folder_of_raw_files(state.range(0)));
    Application& application = *all.application;
    all.grid.photo_masonry->select_all(true);

    const auto& edits = application.sequence()->visible_edits;
    const auto measure = [&](const std::string& name) {
        for (const auto& edit : edits) edit->edit_quality = -1;
        double begin = now_ms(), slowest_ms = 0;
        application.find_plugin<plugins::bindings::DevelopBindings>()->auto_edit();
        state.counters[name + "_key_ms"] = now_ms() - begin;
        begin = now_ms();
        all.run_until([&] {
            const double last = std::exchange(begin, now_ms());
            slowest_ms = std::max(slowest_ms, begin - last);
            return std::ranges::all_of(edits, [](const auto& edit) { return edit->edit_quality >= 0; });
        });
        state.counters[name + "_slowest_ms"] = slowest_ms;
    };
    for (auto _ : state) {
        measure("first");
        measure("again");
    }
}
BENCHMARK(auto_edit)->Arg(200)->Iterations(1)->Unit(benchmark::kMillisecond);

/// One motion of the mouse while the exposure of a whole folder is adjusted by key. The counters are for the key that
/// starts it and the one that cancels it.
void adjust_selection(benchmark::State& state) {
    Browsing all(folder_of_raw_files(state.range(0)));
    all.grid.photo_masonry->select_all(true);
    const auto send = [&bus = all.application->event_bus()](const SDL_Event& event) {
        const double begin = now_ms();
        bus.input_event_capturing(event) || bus.input_event(event);
        return now_ms() - begin;
    };
    SDL_Event key{.type = SDL_EVENT_KEY_DOWN};
    key.key.key = SDLK_E;
    state.counters["start_ms"] = send(key);
    SDL_Event motion{.type = SDL_EVENT_MOUSE_MOTION};
    motion.motion.xrel = 1;
    for (auto _ : state) send(motion);
    key.key.key = SDLK_ESCAPE;
    state.counters["cancel_ms"] = send(key);
}
BENCHMARK(adjust_selection)->Arg(500)->Arg(5000)->Iterations(50)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace quillfaren
