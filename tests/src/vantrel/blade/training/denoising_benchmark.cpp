/*
 * Measures the speed of the filter selection and inference pipelines, for each variant that can be
 * tested here and for two image sizes. Registration happens while static objects are initialised,
 * before main. When a benchmark runs, it builds its own images and filters, runs selection once to
 * fill the index, runs the measured pipeline once untimed, and then times it in the loop. Each
 * timed run ends with the result in host memory, so variants on a device include the copy.
 */
#include <benchmark/benchmark.h>

#include "pipelines/vantrel_blade_multiscale_filter_selection_2taps_quadruple_snrbuckets_variants.h"
#include "pipelines/vantrel_blade_multiscale_inference_with_filter_index_ifs7_gfs3_variants.h"
#include "vantrel/blade/training/scenes.h"
#include "vantrel/blade/training/trainer.h"

namespace vantrel::BLADE {
namespace {

/// As large as a tile of the engine, with its border.
constexpr int tile_side = 250, border = 16, scene_side = 160;

template <typename T, int N>
HalideBuffer<T, N> filled(const std::array<int, std::size_t{N}>& extents, T value) {
    HalideBuffer<T, N> buffer(extents);
    buffer.allocate_host();
    std::fill_n(buffer.data(), buffer.size_bytes() / sizeof(T), value);
    // Tells Halide that the host copy is the newer one, so a device pipeline uploads it. Pixels
    // written later, before the first run, are covered by the same mark.
    buffer.set_host_dirty();
    return buffer;
}

/// A square of scenes, so that filters change from pixel to pixel as they do in a photo.
struct Work {
    explicit Work(int side)
        : input(filled<std::uint16_t, 3>({side + 2 * border, side + 2 * border, 3}, 0)),
          guide(filled<std::uint16_t, 3>({side / 2 + border, side / 2 + border, 3}, 0)),
          output(filled<std::uint16_t, 3>({side, side, 3}, 0)),
          index(filled<std::uint16_t, 2>({side, side}, 0)) {
        // The input starts at 0 and the output at the border, so filters reach past each edge of
        // the output without leaving the input.
        for (const int axis : {0, 1}) output.dim[axis].min = index.dim[axis].min = border;
        std::vector<Scene> scenes;
        // Scenes lie five to a row. Larger images run past 25 and start over through the modulo
        // below.
        for (std::uint32_t seed = 0; seed < 25; seed++) scenes.push_back(draw_scene(seed, 0.03f));
        for (const std::size_t lod : {0u, 1u}) {
            Image& image = lod == 0 ? input : guide;
            // A scene is 160 pixels wide in the input and 80 in the guide, which keeps both levels
            // showing the same scene at the same place.
            const int step = scene_side >> lod;
            for (int y = 0; y < image.height(); y++) {
                for (int x = 0; x < image.width(); x++) {
                    const Scene& scene = scenes[static_cast<std::size_t>(y / step * 5 + x / step) % scenes.size()];
                    for (int c = 0; c < 3; c++) image(x, y, c) = scene.noisy[lod](x % step, y % step, c);
                }
            }
        }
        amplitude = scenes[0].amplitude();
    }

    // Takes the pipeline as an argument, so that variants with the same signature share this call.
    // Returns the pipeline's code, 0 for success.
    int select(decltype(&vantrel_blade_multiscale_filter_selection_2taps_quadruple_snrbuckets) pipeline) {
        const BLADE_FilterBankConfig& c = config;
        return pipeline(&input, &guide, &taps, c.num_orientations, c.num_strengths, c.min_strength, c.max_strength,
                        c.num_coherences, c.min_coherence, c.max_coherence, c.num_snrs, c.min_snr, c.max_snr,
                        c.num_soes, c.max_soe, amplitude, &index);
    }

    // Must stay above the buffers: members are initialised in the order of declaration, and the
    // taps and banks read it.
    BLADE_FilterBankConfig config = trained_config();
    HalideBuffer<float, 1> taps = filled<float, 1>({2}, config.tap_weights[0]);
    // Equal filters are enough, since the work per pixel doesn't depend on the weights. They add
    // up to (49 + 9) · 0.01 = 0.58, so the output doesn't overflow.
    HalideBuffer<float, 3> input_bank = filled<float, 3>({7, 7, static_cast<int>(config.num_filters())}, 0.01f);
    HalideBuffer<float, 3> guide_bank = filled<float, 3>({3, 3, static_cast<int>(config.num_filters())}, 0.01f);
    Image input, guide, output;
    FilterIndex index;
    float amplitude;
};

/// "pixels" are per second of processor time, which is the rate of one core.
template <typename Run>
void add(const std::string& name, const Run& run) {
    // Captures the run by value, because the benchmark is called long after this function has
    // returned.
    const auto measure = [run](benchmark::State& state) {
        Work work(static_cast<int>(state.range(0)));
        // A device compiles its kernel in the first run.
        if (work.select(vantrel_blade_multiscale_filter_selection_2taps_quadruple_snrbuckets) != 0 || run(work) != 0) {
            return state.SkipWithError("The pipeline failed.");
        }
        for (auto _ : state) run(work);
        // Pixels per iteration, 62500 for a tile; the flag multiplies by the iterations and
        // divides by the time.
        state.counters["pixels"] = {static_cast<double>(state.range(0) * state.range(0)),
                                    benchmark::Counter::kIsIterationInvariantRate};
    };
    benchmark::RegisterBenchmark(name.c_str(), measure)
        ->Arg(tile_side)
        ->Arg(2000)
        ->MeasureProcessCPUTime()
        ->Unit(benchmark::kMillisecond);
}

// Exists for the effect of its initialiser, which registers the benchmarks.
const bool is_registered = [] {
    for (const auto& variant :
         pipelines::testable(vantrel_blade_multiscale_filter_selection_2taps_quadruple_snrbuckets_variants)) {
        add(fmt::format("selection/{}", variant.name), [variant](Work& work) {
            const int code = work.select(variant.run);
            // An error code of the pipeline goes first; otherwise the copy's own code counts.
            return code != 0 ? code : work.index.copy_to_host();
        });
    }
    for (const auto& variant :
         pipelines::testable(vantrel_blade_multiscale_inference_with_filter_index_ifs7_gfs3_variants)) {
        add(fmt::format("inference/{}", variant.name), [variant](Work& work) {
            const int code =
                variant.run(&work.input, &work.guide, &work.input_bank, &work.guide_bank, &work.index, &work.output);
            return code != 0 ? code : work.output.copy_to_host();
        });
    }
    return true;
}();

}  // namespace
}  // namespace vantrel::BLADE
