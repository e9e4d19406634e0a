#include <benchmark/benchmark.h>

#include <chrono>
#include <cstdlib>

#include "quillfaren/Application.h"
#include "quillfaren/desktop/WindowSystem.h"
#include "vantrel/common/EngineMemoryPools.h"

namespace quillfaren {
namespace {

/// From the start of the window system to the first frame on screen. Run it with tests/with_display.sh.
void start(benchmark::State& state) {
    ::setenv("XDG_DATA_HOME", "/tmp", 1);
    for (auto _ : state) {
        const auto begin = std::chrono::steady_clock::now();
        const auto window_system = WindowSystem::start("x11");
        const vantrel::EngineMemoryPools pools;
        const ApplicationInit init{.memory_pools = &pools};
        Application application(init);
        if (!application.open_window(init)) state.SkipWithError("The window did not open.");
        state.SetIterationTime(std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count());
    }
}
BENCHMARK(start)->Unit(benchmark::kMillisecond)->UseManualTime();

}  // namespace
}  // namespace quillfaren
