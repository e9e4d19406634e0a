#include <benchmark/benchmark.h>

#include <algorithm>
#include <ctime>
#include <thread>

#include "gfx/renderer.h"
#include "kiv/widgets/Scroller.h"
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

void run_gpu_jobs(Application& application) {
    auto& jobs = application.engine().jobs();
    float weight = 0;
    for (auto run = jobs.run_gpu_jobs(1.1F); run.count > 0; run = jobs.run_gpu_jobs(1.1F - weight))
        weight += run.weight;
}

void draw(Application& application) {
    application.main_window().render(application.engine().next_view_id("ui"));
    application.main_window().gui().update_animations();
    application.engine().end_frame(gfx::FrameEnd::Present);
}

/// One frame of scrolling by a notch of the wheel, as the main loop does it. `react_ms` is what the plugins do about
/// the new place, `install_ms` what it takes to open the folder once it is read.
void scroll(benchmark::State& state) {
    const auto folder = std::filesystem::canonical(folder_of_raw_files(state.range(0)));
    BenchmarkApplication all;
    Application& application = *all.application;
    auto& engine = application.engine();
    auto& window = application.main_window();
    application.open_path(folder);
    double install_ms = 0;
    while (!application.sequence()) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        const double begin = now_ms();
        engine.jobs().run_gpu_jobs(1.1F);
        install_ms = now_ms() - begin;
    }
    const double begin = now_ms();
    draw(application);
    const double first_frame_ms = now_ms() - begin;

    // The driver translates the shaders for the first picture.
    while (!window.grid_workspace().photo_tile(0).shown.is_ready()) run_gpu_jobs(application);

    kiv::Scroller& scroller = *window.grid_workspace().photo_scroller;
    double react_ms = 0, slowest_ms = 0;
    std::uint32_t textures = 0;
    for (auto _ : state) {
        const double frame_begin = now_ms();
        scroller.scroll_by({0, 50});
        react_ms += now_ms() - frame_begin;
        run_gpu_jobs(application);
        draw(application);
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

/// AutoEdit of a whole folder, first with photos that have to be analysed, then once more. The counters are what the
/// main thread spends on the key and on its longest pass between two frames, in which jobs start for 8 ms.
void auto_edit(benchmark::State& state) {
    const auto folder = std::filesystem::canonical(folder_of_raw_files(state.range(0)));
    for (const auto& file : std::filesystem::directory_iterator(folder)) {
        if (file.path().extension() == ".qfa") std::filesystem::remove(file);
    }
    BenchmarkApplication all;
    Application& application = *all.application;
    application.open_path(folder);
    while (!application.sequence()) run_gpu_jobs(application);
    draw(application);
    auto& grid = application.main_window().grid_workspace();
    while (!grid.photo_tile(0).shown.is_ready()) run_gpu_jobs(application);
    grid.photo_masonry->select_all(true);

    const auto& edits = application.sequence()->visible_edits;
    const auto measure = [&](const std::string& name) {
        for (const auto& edit : edits) edit->edit_quality = -1;
        double begin = now_ms(), slowest_ms = 0;
        application.find_plugin<plugins::bindings::DevelopBindings>()->auto_edit();
        state.counters[name + "_key_ms"] = now_ms() - begin;
        while (std::ranges::any_of(edits, [](const auto& edit) { return edit->edit_quality < 0; })) {
            std::this_thread::sleep_for(std::chrono::milliseconds(8));
            begin = now_ms();
            while (now_ms() - begin < 8 && application.engine().jobs().run_gpu_jobs(1.1F).count > 0) continue;
            for (const auto& plugin : application.plugins()) plugin->update(0.016F);
            slowest_ms = std::max(slowest_ms, now_ms() - begin);
            draw(application);
        }
        state.counters[name + "_slowest_ms"] = slowest_ms;
    };
    for (auto _ : state) {
        measure("first");
        measure("again");
    }
}
BENCHMARK(auto_edit)->Arg(200)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace quillfaren
