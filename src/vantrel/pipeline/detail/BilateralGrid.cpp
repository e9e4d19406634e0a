#include "vantrel/pipeline/detail/BilateralGrid.h"

#include <fmt/format.h>

#include <cmath>
#include <numeric>

#include "pipelines/vantrel_bilateral_grid_blurrer_spatially.h"
#include "pipelines/vantrel_bilateral_grid_blurrer_spatially_and_range.h"
#include "pipelines/vantrel_bilateral_grid_blurrer_spatially_and_range_cpu.h"
#include "pipelines/vantrel_bilateral_grid_blurrer_spatially_cpu.h"
#include "pipelines/vantrel_bilateral_grid_cumsum.h"
#include "pipelines/vantrel_bilateral_grid_cumsum_cpu.h"
#include "pipelines/vantrel_bilateral_grid_loglum_constructor_8.h"
#include "pipelines/vantrel_bilateral_grid_loglum_constructor_8_cpu.h"
#include "vantrel/common/log.h"

namespace vantrel::image_processing {
namespace {

struct GridPipelines {
    decltype(&vantrel_bilateral_grid_loglum_constructor_8) construct;
    decltype(&vantrel_bilateral_grid_blurrer_spatially_and_range) blur_spatially_and_range;
    decltype(&vantrel_bilateral_grid_blurrer_spatially) blur_spatially;
    decltype(&vantrel_bilateral_grid_cumsum) compute_cumsum;
};

constexpr GridPipelines on_device{vantrel_bilateral_grid_loglum_constructor_8,
                                  vantrel_bilateral_grid_blurrer_spatially_and_range,
                                  vantrel_bilateral_grid_blurrer_spatially, vantrel_bilateral_grid_cumsum};
constexpr GridPipelines on_processor{vantrel_bilateral_grid_loglum_constructor_8_cpu,
                                     vantrel_bilateral_grid_blurrer_spatially_and_range_cpu,
                                     vantrel_bilateral_grid_blurrer_spatially_cpu, vantrel_bilateral_grid_cumsum_cpu};

float mean_log_luminance_of(const HalideBuffer<float, 4>& grid) {
    const double prior_mean = -std::log(16383.0) / 2;
    const double sum = std::accumulate(grid.data(), grid.data() + grid.stride(3), 0.0);
    return static_cast<float>(sum / grid.stride(2) - BilateralGrid::prior_weight * prior_mean);
}

void log_grid(const HalideBuffer<std::uint16_t, 3>& image, const std::array<float, 3>& coefficients, int columns,
              int rows, int bins) {
    auto& log = log::general();
    const auto& [red, green, blue] = coefficients;
    const float sum = red + green + blue;
    log.debug("RGB coeffs: {},{},{}  sum: {}", red, green, blue, sum);
    if (std::abs(sum - 1) > 0.001F)
        log.warn("Luminance coefficients do not sum to 1! {} + {} + {} = {}", red, green, blue, sum);
    if (!log.should_log(spdlog::level::debug)) return;

    constexpr int side = BilateralGrid::spatial_sigma;
    const float across = static_cast<float>(image.width()) / side, down = static_cast<float>(image.height()) / side;
    log.debug("Bilateral grid: {} x {} x {} x {}", columns, rows, bins, 2);
    log.debug("Adjusted range sigma to: {}", 1 / static_cast<float>(bins));
    log.debug("Fractional part after dividing by spatial sigma:");
    log.debug("  width ({}) % {} = {}", image.width(), side, across - std::floor(across));
    log.debug("  height ({}) % {} = {}", image.height(), side, down - std::floor(down));
    log.debug("sampling correction factors: {} {}", across / static_cast<float>(columns),
              down / static_cast<float>(rows));
}

}  // namespace

Result<BilateralGrid> construct_bilateral_grid(const HalideBuffer<std::uint16_t, 3>& image,
                                               const std::array<float, 3>& coefficients, float luminance_scale,
                                               float range_sigma) {
    const int columns = BilateralGrid::cell_count(image.width()), rows = BilateralGrid::cell_count(image.height());
    const auto bins = static_cast<int>(std::ceil(1.0 / range_sigma));
    log_grid(image, coefficients, columns, rows, bins);

    using Cells = HalideBuffer<float, 4>;
    const Cells::Extents extents{columns, rows, bins, 2};
    Cells grid(extents), blurred_twice(extents);
    BilateralGrid result{.blurred = Cells(extents),
                         .normalized_cumsum = HalideBuffer<float, 3>({columns, rows, bins + 1})};
    int code = 0;
    for (HalideBufferBase* buffer :
         std::array<HalideBufferBase*, 4>{&grid, &result.blurred, &blurred_twice, &result.normalized_cumsum}) {
        if (code == 0) code = buffer->allocate(image);
    }

    const GridPipelines& run = image.has_device_buffer() ? on_device : on_processor;
    const auto& [red, green, blue] = coefficients;
    // Pipelines take their input without const, and only bring it to the device that they run on.
    auto* input = const_cast<HalideBuffer<std::uint16_t, 3>*>(&image);
    if (code == 0) {
        code = run.construct(input, 1.0F / static_cast<float>(bins), red * luminance_scale, green * luminance_scale,
                             blue * luminance_scale, &grid);
    }
    if (code == 0) code = run.blur_spatially_and_range(&grid, &result.blurred);
    if (code == 0) code = run.blur_spatially(&result.blurred, &blurred_twice);
    if (code == 0) code = run.compute_cumsum(&blurred_twice, &result.normalized_cumsum);
    if (code == 0) code = result.blurred.copy_to_host();
    if (code == 0) code = result.normalized_cumsum.copy_to_host();
    if (code != 0) {
        return Error{.context = "pipeline",
                     .message = "The tones of the photo can't be counted.",
                     .code = code,
                     .reason = fmt::format("{} × {} pixels", image.width(), image.height())};
    }
    result.mean_log_luminance = mean_log_luminance_of(result.blurred);
    return result;
}

}  // namespace vantrel::image_processing
