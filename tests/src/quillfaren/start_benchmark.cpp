#include <benchmark/benchmark.h>

#include <chrono>
#include <ctime>

#include "tests/src/quillfaren/BenchmarkApplication.h"

/// What the program costs before it is used. Run it with tests/with_display.sh.
namespace quillfaren {
namespace {

/// From the start of the window system until the main loop can run.
void start(benchmark::State& state) {
    using Clock = std::chrono::steady_clock;
    // In the first start, which isn't measured, the driver translates the shaders.
    static_cast<void>(BenchmarkApplication());
    for (auto _ : state) {
        const auto begin = Clock::now();
        const BenchmarkApplication all;
        state.SetIterationTime(std::chrono::duration<double>(Clock::now() - begin).count());
    }
}
BENCHMARK(start)->Iterations(10)->Unit(benchmark::kMillisecond)->UseManualTime();

/// Shows a Grid full of photos for a second in which nothing happens. The CPU column has the time of all threads.
void idle_window(benchmark::State& state) {
    BenchmarkApplication all(folder_of_raw_files(40, Sidecars::typical));
    for (std::int64_t last_frame = -1; last_frame != all.loop->frame_end();) {
        last_frame = all.loop->frame_end();
        all.run_for(1500);
    }
    for (auto _ : state) all.run_for(1000);
}
BENCHMARK(idle_window)->Iterations(2)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();

}  // namespace
}  // namespace quillfaren
