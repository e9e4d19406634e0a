#include <benchmark/benchmark.h>

#include "vantrel/adjustments/AdjustmentsModel.h"
#include "vantrel/adjustments/shader_values.h"

namespace {

/// All curves with as many points as their editors allow, and as many gradients as the shaders take.
vantrel::AdjustmentsModel heavy_edit() {
    vantrel::AdjustmentsModel model;
    const auto wavy = [](std::size_t count, float min_x, float max_x, float y) {
        vantrel::CurvePoints points;
        for (std::size_t i = 0; i < count; ++i) {
            const float share = static_cast<float>(i) / static_cast<float>(count);
            points.emplace_back(min_x + share * (max_x - min_x), i % 2 == 0 ? y : y + 0.2F);
        }
        return points;
    };
    model.smart_curve = wavy(100, 0, 1, 0.5F);
    model.homomorphic_curve = wavy(100, -5, 5, 0);
    model.hsl_hh_curve = wavy(16, 0, 1, 0);
    model.hsl_hs_curve = wavy(16, 0, 1, 1);
    model.hsl_hl_curve = wavy(16, 0, 1, 1);
    model.contrast.set(1);
    return model;
}

void fill_parameters(benchmark::State& state) {
    vantrel::AdjustmentsModel model = heavy_edit();
    model.linear_gradients.resize(static_cast<std::size_t>(state.range(0)));
    for (auto& gradient : model.linear_gradients) gradient.delta.temperature = 100;
    vantrel::pipeline::RenderParameters parameters;
    for (auto _ : state) {
        model.fill_render_parameters(parameters);
        benchmark::DoNotOptimize(parameters);
    }
}
BENCHMARK(fill_parameters)->Arg(0)->Arg(64)->Unit(benchmark::kMicrosecond);

void compute_values(benchmark::State& state) {
    vantrel::pipeline::RenderParameters parameters;
    heavy_edit().fill_render_parameters(parameters);
    for (auto _ : state) {
        benchmark::DoNotOptimize(vantrel::pipeline::compute_shader_values(parameters, {}, {}));
    }
}
BENCHMARK(compute_values)->Unit(benchmark::kMicrosecond);

}  // namespace
