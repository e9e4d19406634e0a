#include <benchmark/benchmark.h>

#include <ctime>
#include <thread>

#include "gfx/renderer.h"
#include "kiv/widgets/Scroller.h"
#include "quillfaren/photo/EditSequence.h"
#include "quillfaren/ui/MainWindow.h"
#include "quillfaren/ui/workspaces/GridWorkspace.h"
#include "tests/src/quillfaren/BenchmarkApplication.h"

/// How smoothly the Grid scrolls. Run it with tests/with_display.sh.
namespace quillfaren {
namespace {

/// The processor time of this thread, so that a busy machine gives the same figures.
double now_ms() {
    timespec time{};
    ::clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) * 1e-6;
}

/// One frame of scrolling by a notch of the wheel, as the main loop does it. `react_ms` is what the plugins do about
/// the new place, `install_ms` what it takes to open the folder once it is read.
void scroll(benchmark::State& state) {
    const auto folder = std::filesystem::canonical(folder_of_raw_files(state.range(0)));
    BenchmarkApplication all;
    Application& application = *all.application;
    auto& engine = application.engine();
    auto& window = application.main_window();
    const auto run_gpu_jobs = [&] {
        float weight = 0;
        for (auto run = engine.jobs().run_gpu_jobs(1.1F); run.count > 0;
             run = engine.jobs().run_gpu_jobs(1.1F - weight)) {
            weight += run.weight;
        }
    };
    const auto draw = [&] {
        window.render(engine.next_view_id("ui"));
        window.gui().update_animations();
        engine.end_frame(gfx::FrameEnd::Present);
    };
    application.open_path(folder);
    double install_ms = 0;
    while (!application.sequence()) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        const double begin = now_ms();
        engine.jobs().run_gpu_jobs(1.1F);
        install_ms = now_ms() - begin;
    }
    const double begin = now_ms();
    draw();
    const double first_frame_ms = now_ms() - begin;

    // The driver translates the shaders for the first picture.
    while (!window.grid_workspace().photo_tile(0).shown.is_ready()) run_gpu_jobs();

    kiv::Scroller& scroller = *window.grid_workspace().photo_scroller;
    double react_ms = 0, slowest_ms = 0;
    std::uint32_t textures = 0;
    for (auto _ : state) {
        const double frame_begin = now_ms();
        scroller.scroll_by({0, 50});
        react_ms += now_ms() - frame_begin;
        run_gpu_jobs();
        draw();
        slowest_ms = std::max(slowest_ms, now_ms() - frame_begin);
        textures = std::max(textures, gfx::statistics().textures);
    }
    state.counters["install_ms"] = install_ms;
    state.counters["first_frame_ms"] = first_frame_ms;
    state.counters["react_ms"] = benchmark::Counter(react_ms, benchmark::Counter::kAvgIterations);
    state.counters["slowest_ms"] = slowest_ms;
    state.counters["textures"] = textures;
}
BENCHMARK(scroll)->Arg(40)->Arg(10000)->Iterations(600)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace quillfaren
