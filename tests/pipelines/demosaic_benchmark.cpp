#include <HalideBuffer.h>
#include <benchmark/benchmark.h>

#include "pipelines/vantrel_demosaic_bilinear_RGGB_uint16_2_bit_extra_variants.h"
#include "pipelines/vantrel_demosaic_xtrans_uint16_variants.h"

namespace {

/// A sensor of 24 megapixels. The pipelines use all cores, and "opencl" the OpenCL device of the test machine.
constexpr int width = 6000;
constexpr int height = 4000;

template <typename Run>
void add_benchmark(const char* sensor, std::string_view variant, Run run) {
    benchmark::RegisterBenchmark((std::string{sensor} + " " + std::string{variant}).c_str(),
                                 [run](benchmark::State& state) {
                                     Halide::Runtime::Buffer<std::uint16_t, 2> mosaic(width, height);
                                     mosaic.fill(1000);
                                     mosaic.set_host_dirty();
                                     Halide::Runtime::Buffer<std::uint16_t, 3> output(width, height, 3);
                                     output.fill(0);
                                     for (auto _ : state) {
                                         if (run(mosaic, output) != 0) state.SkipWithError("The pipeline failed.");
                                         output.device_sync();
                                     }
                                     state.counters["megapixels"] = benchmark::Counter(
                                         width * height / 1e6, benchmark::Counter::kIsIterationInvariantRate);
                                 })
        ->UseRealTime()
        ->Unit(benchmark::kMillisecond);
}

[[maybe_unused]] const bool registered = [] {
    for (const auto& variant : pipelines::testable(vantrel_demosaic_bilinear_RGGB_uint16_2_bit_extra_variants)) {
        add_benchmark("Bayer", variant.name, [run = variant.run](auto& mosaic, auto& output) {
            return run(2, 512, 512, 512, 512, mosaic, output);
        });
    }
    for (const auto& variant : pipelines::testable(vantrel_demosaic_xtrans_uint16_variants)) {
        add_benchmark("X-Trans", variant.name, [run = variant.run](auto& mosaic, auto& output) {
            return run(mosaic, 4.0f, 512, 512, 512, 512, 0, 0, 2, 1, 1.5F, 65535, output);
        });
    }
    return true;
}();

}  // namespace
