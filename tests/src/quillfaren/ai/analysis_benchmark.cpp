#include <benchmark/benchmark.h>

#include <regex>

#include "quillfaren/ai/extract_features.h"
#include "tests/src/quillfaren/ai/astronaut.h"
#include "tests/src/quillfaren/ai/scene_image.h"
#include "vantrel/common/timers.h"

namespace quillfaren::ai {
namespace {

/// A portrait of 24 megapixels, at an eighth of its width and height. The counters are the milliseconds of each step.
void analyse_photo(benchmark::State& state) {
    const Image image = Exposure{.scene = astronaut, .width = 750, .height = 500, .ev = -2.5, .orientation = 6}.image();
    const auto& suite = installed_suite();
    vantrel::TimerSuite timers("benchmark");
    for (auto _ : state) {
        PhotoFeatures features;
        benchmark::DoNotOptimize(extract_features(features, suite, srgb_camera(), timers, image, 6));
    }
    const std::string report = timers.report();
    const std::regex line(R"((\w+)\(ai\) : +([0-9.]+) ms)");
    for (std::sregex_iterator step(report.begin(), report.end(), line), end; step != end; ++step) {
        state.counters[step->str(1)].value += std::stod(step->str(2)) / static_cast<double>(state.iterations());
    }
}
BENCHMARK(analyse_photo)->Unit(benchmark::kMillisecond);

void load_networks(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(load_suite(vantrel::resource_path("res/quillfaren/networks")));
}
BENCHMARK(load_networks)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();

}  // namespace
}  // namespace quillfaren::ai
