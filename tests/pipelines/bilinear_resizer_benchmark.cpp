#include <HalideBuffer.h>
#include <benchmark/benchmark.h>

#include "pipelines/vantrel_bilinear_resizer_u16.h"

namespace {

/// Each level of detail of a photo halves the one before: here the first of 24 megapixels.
void halve_a_photo(benchmark::State& state) {
    Halide::Runtime::Buffer<std::uint16_t, 3> photo(6000, 4000, 3), half(3000, 2000, 3);
    photo.fill(1000);
    for (auto _ : state) {
        if (vantrel_bilinear_resizer_u16(photo, half) != 0) state.SkipWithError("the pipeline failed");
    }
}
BENCHMARK(halve_a_photo)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
