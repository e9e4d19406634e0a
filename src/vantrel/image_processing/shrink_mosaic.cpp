#include "vantrel/image_processing/shrink_mosaic.h"

#include <algorithm>

#include "vantrel/common/assertion.h"

namespace vantrel::image_processing {
namespace {

/// After so many sites both the colour filters and the pixels begin anew.
constexpr int period = 24;

/// 1 for each site of the colour in a row of the mosaic, else 0.
using RowMask = std::array<std::uint16_t, period>;

std::size_t color_at(const CfaLayout& cfa, int x, int y) {
    constexpr const char* bayer[] = {"RG", "GB"};
    constexpr const char* xtrans[] = {"GBRGRB", "RGGBGG", "BGGRGG", "GRBGBR", "BGGRGG", "RGGBGG"};
    const int size = cfa.kind == CfaKind::bayer ? 2 : 6;
    const auto wrapped = [&](int site, int offset) { return ((site - offset) % size + size) % size; };
    const char color =
        (cfa.kind == CfaKind::bayer ? bayer : xtrans)[wrapped(y, cfa.offset_y)][wrapped(x, cfa.offset_x)];
    return color == 'R' ? 0 : color == 'G' ? 1 : 2;
}

/// From a sample above its black level to the demosaiced value.
float normalisation(const DemosaicTask& task) {
    const int black = *std::ranges::max_element(task.black_levels);
    const int range = std::max(task.white_point - black, 1);
    if (task.cfa.kind == CfaKind::xtrans) return 65535.0F / static_cast<float>(range);
    return 65536.0F / (expansion_factor(black, task.white_point) * static_cast<float>(range));
}

}  // namespace

void shrink_mosaic(DemosaicTask& task) {
    VANTREL_ASSERT(task.cfa.kind != CfaKind::unsupported, "The colours of the sites must be known");
    std::array<std::array<RowMask, 3>, period> masks{};
    for (int y = 0; y < period; ++y) {
        for (int x = 0; x < period; ++x) {
            masks[static_cast<std::size_t>(y)][color_at(task.cfa, x, y)][static_cast<std::size_t>(x)] = 1;
        }
    }

    const float scale = normalisation(task);
    for (int out_y = 0; out_y < task.output.height(); ++out_y) {
        for (int out_x = 0; out_x < task.output.width(); ++out_x) {
            const auto first_column = static_cast<std::size_t>(out_x * shrink_factor % period);
            std::array<std::uint32_t, 3> sum{};
            std::array<std::uint32_t, 3> count{};
            for (int row = 0; row < shrink_factor; ++row) {
                const int y = out_y * shrink_factor + row;
                const std::uint16_t* samples = &task.raw_buffer(out_x * shrink_factor, y);
                const auto& row_masks = masks[static_cast<std::size_t>(y % period)];
                for (std::size_t color = 0; color < 3; ++color) {
                    const std::uint16_t* mask = &row_masks[color][first_column];
                    for (int i = 0; i < shrink_factor; ++i) {
                        sum[color] += std::uint32_t{samples[i]} * mask[i];
                        count[color] += mask[i];
                    }
                }
            }
            for (std::size_t color = 0; color < 3; ++color) {
                const float mean = static_cast<float>(sum[color]) / static_cast<float>(count[color]);
                const float value = (mean - static_cast<float>(task.black_levels[color])) * scale;
                task.output(out_x, out_y, static_cast<int>(color)) =
                    static_cast<std::uint16_t>(std::clamp(value, 0.0F, 65535.0F));
            }
        }
    }
    task.output.set_host_dirty();
}

}  // namespace vantrel::image_processing
