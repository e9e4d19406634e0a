#include <benchmark/benchmark.h>

#include <cstring>
#include <utility>

#include "pipelines/vantrel_bilateral_grid_blurrer_spatially_and_range_variants.h"
#include "pipelines/vantrel_bilateral_grid_blurrer_spatially_variants.h"
#include "pipelines/vantrel_bilateral_grid_cumsum_variants.h"
#include "pipelines/vantrel_bilateral_grid_loglum_constructor_8_variants.h"
#include "pipelines/vantrel_bilinear_resizer_u16_variants.h"
#include "pipelines/vantrel_field_gauss_seidel_variants.h"
#include "pipelines/vantrel_interleave_rgb16_insert_alpha_variants.h"
#include "tests/pipelines/images.h"

// Measures each variant of these pipelines on all processors. The column "CPU" adds up the processors' times. For
// pipelines that only move data, plain copying of as many bytes is measured too.

namespace {

using pipelines::Image;

template <typename T>
Image<T> make_image(int width, int height, int channels) {
    Image<T> image(width, height, channels);
    image.fill(100);
    image.set_host_dirty();
    return image;
}

/// `prepare()` makes the images and returns the function to measure, which gives a pipeline's result code.
template <typename Prepare>
void add_benchmark(const std::string& name, std::string_view variant, const Prepare& prepare, std::size_t bytes = 0) {
    const auto measure = [=](benchmark::State& state) {
        auto run = prepare();
        // The first run compiles the code of devices.
        if (run() != 0) state.SkipWithError("The pipeline failed.");
        for (auto _ : state) benchmark::DoNotOptimize(run());
        if (bytes != 0) state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(bytes));
    };
    benchmark::RegisterBenchmark((name + " " + std::string{variant}).c_str(), measure)
        ->MeasureProcessCPUTime()
        ->UseRealTime()
        ->Unit(benchmark::kMillisecond);
}

/// Reads and writes `bytes` in all.
void add_copying(const std::string& name, std::size_t bytes) {
    constexpr int parts = 64;
    struct Copy {
        std::vector<std::byte> from, to;

        static int copy_part(void*, int part, std::uint8_t* closure) {
            auto& copy = *reinterpret_cast<Copy*>(closure);
            const std::size_t size = copy.from.size() / parts, offset = size * static_cast<std::size_t>(part);
            std::memcpy(copy.to.data() + offset, copy.from.data() + offset, size);
            return 0;
        }
        int operator()() {
            return halide_do_par_for(nullptr, copy_part, 0, parts, reinterpret_cast<std::uint8_t*>(this));
        }
    };
    const auto prepare = [=] {
        return Copy{std::vector<std::byte>(bytes / 2, std::byte{1}), std::vector<std::byte>(bytes / 2, std::byte{2})};
    };
    add_benchmark(name, "memcpy", prepare, bytes);
}

void add_resizing_and_interleaving() {
    constexpr int width = 6000, height = 4000;
    constexpr std::size_t channel_bytes = std::size_t{2} * width * height;
    add_copying("halve 24 megapixels", 3 * channel_bytes + 3 * channel_bytes / 4);
    for (const auto& variant : pipelines::testable(vantrel_bilinear_resizer_u16_variants)) {
        const auto prepare = [run = variant.run] {
            return [=, photo = make_image<std::uint16_t>(width, height, 3),
                    half = make_image<std::uint16_t>(width / 2, height / 2, 3)]() mutable {
                const int code = run(photo, half);
                return code != 0 ? code : half.device_sync();
            };
        };
        add_benchmark("halve 24 megapixels", variant.name, prepare, 3 * channel_bytes + 3 * channel_bytes / 4);
    }
    add_copying("interleave 24 megapixels", 7 * channel_bytes);
    for (const auto& variant : pipelines::testable(vantrel_interleave_rgb16_insert_alpha_variants)) {
        const auto prepare = [run = variant.run] {
            auto texels = Image<std::uint16_t>::make_interleaved(width, height, 4);
            texels.fill(0);
            return [=, photo = make_image<std::uint16_t>(width, height, 3)]() mutable {
                const int code = run(photo, texels);
                return code != 0 ? code : texels.device_sync();
            };
        };
        add_benchmark("interleave 24 megapixels", variant.name, prepare, 7 * channel_bytes);
    }
}

/// What a photo of 24 megapixels is reduced to for the tone grid and the highlight field.
constexpr int reduced_width = 750, reduced_height = 500;

void add_tone_grid() {
    constexpr int cells_x = (reduced_width + 7) / 8, cells_y = (reduced_height + 7) / 8, bins = 51;
    const auto constructors = pipelines::testable(vantrel_bilateral_grid_loglum_constructor_8_variants);
    const auto blurs = pipelines::testable(vantrel_bilateral_grid_blurrer_spatially_and_range_variants);
    const auto spatial_blurs = pipelines::testable(vantrel_bilateral_grid_blurrer_spatially_variants);
    const auto sums = pipelines::testable(vantrel_bilateral_grid_cumsum_variants);
    for (std::size_t i = 0; i < constructors.size(); ++i) {
        const auto prepare = [construct = constructors[i].run, blur = blurs[i].run, blur_again = spatial_blurs[i].run,
                              sum = sums[i].run] {
            using Grid = Image<float, 4>;
            return [=, photo = make_image<std::uint16_t>(reduced_width, reduced_height, 3),
                    grid = Grid(cells_x, cells_y, bins, 2), blurred = Grid(cells_x, cells_y, bins, 2),
                    blurred_twice = Grid(cells_x, cells_y, bins, 2),
                    shares = Image<float>(cells_x, cells_y, bins + 1)]() mutable {
                int code = construct(photo, 1.0F / bins, 0.2F, 0.7F, 0.1F, grid);
                if (code == 0) code = blur(grid, blurred);
                if (code == 0) code = blur_again(blurred, blurred_twice);
                if (code == 0) code = sum(blurred_twice, shares);
                return code != 0 ? code : shares.device_sync();
            };
        };
        add_benchmark("tone grid", constructors[i].name, prepare);
    }
}

/// All passes of relaxation that a field takes: 11 on each level but the coarsest, then 41 on each.
void add_highlight_field() {
    struct Level {
        Image<float> field, next, knowns;
        Image<std::uint8_t> links;
        int passes;
    };
    for (const auto& variant : pipelines::testable(vantrel_field_gauss_seidel_variants)) {
        const auto prepare = [run = variant.run] {
            std::vector<Level> levels;
            for (int i = 0; i < 5; ++i) {
                const int width = reduced_width >> i, height = reduced_height >> i;
                levels.push_back({make_image<float>(width, height, 4), make_image<float>(width, height, 4),
                                  make_image<float>(width, height, 4), make_image<std::uint8_t>(width, height, 2),
                                  i < 4 ? 52 : 41});
            }
            return [=]() mutable {
                int code = 0;
                for (auto& level : levels) {
                    for (int pass = 0; pass < level.passes && code == 0; ++pass) {
                        code = run(true, level.field, level.knowns, 30'000, level.links, 50, level.next);
                        std::swap(level.field, level.next);
                    }
                    if (code == 0) code = level.field.device_sync();
                }
                return code;
            };
        };
        add_benchmark("highlight field", variant.name, prepare);
    }
}

[[maybe_unused]] const bool registered = [] {
    add_resizing_and_interleaving();
    add_tone_grid();
    add_highlight_field();
    return true;
}();

}  // namespace
