#include "vantrel/image_processing/Demosaic.h"

#include <algorithm>
#include <cmath>

#include "pipelines/vantrel_demosaic_bilinear_BGGR_uint16_0_bit_extra.h"
#include "pipelines/vantrel_demosaic_bilinear_BGGR_uint16_1_bit_extra.h"
#include "pipelines/vantrel_demosaic_bilinear_BGGR_uint16_2_bit_extra.h"
#include "pipelines/vantrel_demosaic_bilinear_GBRG_uint16_0_bit_extra.h"
#include "pipelines/vantrel_demosaic_bilinear_GBRG_uint16_1_bit_extra.h"
#include "pipelines/vantrel_demosaic_bilinear_GBRG_uint16_2_bit_extra.h"
#include "pipelines/vantrel_demosaic_bilinear_GRBG_uint16_0_bit_extra.h"
#include "pipelines/vantrel_demosaic_bilinear_GRBG_uint16_1_bit_extra.h"
#include "pipelines/vantrel_demosaic_bilinear_GRBG_uint16_2_bit_extra.h"
#include "pipelines/vantrel_demosaic_bilinear_RGGB_uint16_0_bit_extra.h"
#include "pipelines/vantrel_demosaic_bilinear_RGGB_uint16_1_bit_extra.h"
#include "pipelines/vantrel_demosaic_bilinear_RGGB_uint16_2_bit_extra.h"
#include "pipelines/vantrel_demosaic_xtrans_naive_uint16.h"
#include "vantrel/common/log.h"

namespace vantrel::image_processing {
namespace {

struct BayerPipelines {
    const char* cell;
    /// By the number of extra bits.
    decltype(vantrel_demosaic_bilinear_RGGB_uint16_0_bit_extra)* run[3];
};

/// By the column of the first red site plus twice its row.
constexpr BayerPipelines bayer_pipelines[] = {
    {"RGGB",
     {vantrel_demosaic_bilinear_RGGB_uint16_0_bit_extra, vantrel_demosaic_bilinear_RGGB_uint16_1_bit_extra,
      vantrel_demosaic_bilinear_RGGB_uint16_2_bit_extra}},
    {"GRBG",
     {vantrel_demosaic_bilinear_GRBG_uint16_0_bit_extra, vantrel_demosaic_bilinear_GRBG_uint16_1_bit_extra,
      vantrel_demosaic_bilinear_GRBG_uint16_2_bit_extra}},
    {"GBRG",
     {vantrel_demosaic_bilinear_GBRG_uint16_0_bit_extra, vantrel_demosaic_bilinear_GBRG_uint16_1_bit_extra,
      vantrel_demosaic_bilinear_GBRG_uint16_2_bit_extra}},
    {"BGGR",
     {vantrel_demosaic_bilinear_BGGR_uint16_0_bit_extra, vantrel_demosaic_bilinear_BGGR_uint16_1_bit_extra,
      vantrel_demosaic_bilinear_BGGR_uint16_2_bit_extra}},
};

/// The smallest number of bits that holds every value below `range`.
int bits_of(int range) { return static_cast<int>(std::ceil(std::log2(range))); }

int usable_range(const DemosaicTask& task) { return task.white_point - *std::ranges::max_element(task.black_levels); }

void log_black_levels(const DemosaicTask& task, const std::string& name) {
    const auto& levels = task.black_levels;
    log::general().debug("{} Black levels: {} {} {} {}", name, levels[0], levels[1], levels[2], levels[3]);
}

Result<void> demosaic_bayer_bilinear_uint16(DemosaicTask& task, const std::string& name) {
    const int range = usable_range(task);
    // How far the samples can be shifted to fill 16 bits, without their black level and with it.
    const int bit_shift = range > 0 ? 16 - bits_of(range) : 0;
    const int safe_bit_shift = range > 0 ? 16 - bits_of(task.white_point) : 0;
    const int extra_bits = std::clamp(safe_bit_shift, 0, 2);
    const auto phase = static_cast<std::size_t>((task.cfa.offset_x & 1) + 2 * (task.cfa.offset_y & 1));
    const auto& pipelines = bayer_pipelines[phase];

    log_black_levels(task, name);
    log::general().debug("{} White point: {}", name, range);
    log::general().debug("{} Bitshift: {}, safe bitshift: {}", name, bit_shift, safe_bit_shift);
    log::general().debug("{} Demosaic {} {} bit extra", name, pipelines.cell, extra_bits);

    const auto& black = task.black_levels;
    const int failure = pipelines.run[extra_bits](static_cast<std::uint16_t>(bit_shift), black[0], black[1], black[2],
                                                  black[3], &task.raw_buffer, &task.output);
    if (failure == 0) return {};
    return Error{.context = "demosaic",
                 .message = "demosaic bilinear failed",
                 .code = failure,
                 .reason = "halide pipeline error"};
}

Result<void> demosaic_xtrans_naive_uint16(DemosaicTask& task, const std::string& name) {
    const int range = usable_range(task);
    if (range <= 0) {
        return Error{.context = "demosaic",
                     .message = "demosaic XTrans failed",
                     .reason = fmt::format("white point {} is not above the black level", task.white_point)};
    }
    log_black_levels(task, name);
    log::general().debug("{} X-Trans offset: {} {}", name, task.cfa.offset_x, task.cfa.offset_y);
    const auto& black = task.black_levels;
    const int failure =
        vantrel_demosaic_xtrans_naive_uint16(&task.raw_buffer, 65535.0f / static_cast<float>(range), black[0], black[1],
                                             black[2], black[3], task.cfa.offset_x, task.cfa.offset_y, &task.output);
    if (failure == 0) return {};
    return Error{
        .context = "demosaic", .message = "demosaic XTrans failed", .code = failure, .reason = "halide pipeline error"};
}

}  // namespace

Result<void> demosaic_uint16(DemosaicTask& task, const std::string& name) {
    switch (task.cfa.kind) {
        case CfaKind::bayer:
            return demosaic_bayer_bilinear_uint16(task, name);
        case CfaKind::xtrans:
            return demosaic_xtrans_naive_uint16(task, name);
        case CfaKind::unsupported:
            break;
    }
    return Error{.context = "demosaic", .message = "Demosaic failed", .reason = "Unsupported CFA"};
}

float expansion_factor(int highest_black_level, int white_point) {
    const int range = white_point - highest_black_level;
    return range > 0 ? static_cast<float>(std::exp2(bits_of(range)) / range) : 1.0f;
}

}  // namespace vantrel::image_processing
