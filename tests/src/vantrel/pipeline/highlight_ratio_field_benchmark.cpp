#include <benchmark/benchmark.h>

#include "vantrel/pipeline/detail/highlight_ratio_field.h"

namespace vantrel::pipeline {
namespace {

/// The third halving of a photo of 24 megapixels.
void solve_highlight_field(benchmark::State& state) {
    HalideBuffer<std::uint16_t, 3> photo({750, 500, 3});
    photo.allocate_host();
    std::fill_n(photo.data(), 750 * 500 * 3, std::uint16_t{30000});
    photo.set_host_dirty();
    for (auto _ : state) {
        if (!solve_highlight_ratio_field(photo, {0.2F, 0.7F, 0.1F}, 1)) state.SkipWithError("The pipelines failed.");
    }
}
BENCHMARK(solve_highlight_field)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();

}  // namespace
}  // namespace vantrel::pipeline
