// Which of the compiled pipelines serves a bank's configuration.

#include <spdlog/spdlog.h>

#include <algorithm>

#include "pipelines/vantrel_blade_filter_selection_2taps.h"
#include "pipelines/vantrel_blade_inference_with_filter_index_fs11.h"
#include "pipelines/vantrel_blade_inference_with_filter_index_fs3.h"
#include "pipelines/vantrel_blade_inference_with_filter_index_fs5.h"
#include "pipelines/vantrel_blade_inference_with_filter_index_fs7.h"
#include "pipelines/vantrel_blade_inference_with_filter_index_fs9.h"
#include "pipelines/vantrel_blade_multiscale_filter_selection_2taps.h"
#include "pipelines/vantrel_blade_multiscale_filter_selection_2taps_quadruple.h"
#include "pipelines/vantrel_blade_multiscale_filter_selection_2taps_quadruple_snrbuckets.h"
#include "pipelines/vantrel_blade_multiscale_filter_selection_2taps_quadruple_snrbuckets_soebuckets.h"
#include "pipelines/vantrel_blade_multiscale_filter_selection_2taps_quadruple_soebuckets.h"
#include "pipelines/vantrel_blade_multiscale_filter_selection_2taps_snrbuckets.h"
#include "pipelines/vantrel_blade_multiscale_inference_with_filter_index_ifs11_gfs3.h"
#include "pipelines/vantrel_blade_multiscale_inference_with_filter_index_ifs3_gfs3.h"
#include "pipelines/vantrel_blade_multiscale_inference_with_filter_index_ifs5_gfs3.h"
#include "pipelines/vantrel_blade_multiscale_inference_with_filter_index_ifs7_gfs3.h"
#include "pipelines/vantrel_blade_multiscale_inference_with_filter_index_ifs9_gfs3.h"
#include "vantrel/blade/BLADE_FilterBank.h"

namespace vantrel::BLADE {
namespace {

struct Inference {
    int filter_size;
    decltype(&vantrel_blade_inference_with_filter_index_fs3) single_scale;
    decltype(&vantrel_blade_multiscale_inference_with_filter_index_ifs3_gfs3) multiscale;
};

constexpr Inference inferences[] = {
    {3, vantrel_blade_inference_with_filter_index_fs3, vantrel_blade_multiscale_inference_with_filter_index_ifs3_gfs3},
    {5, vantrel_blade_inference_with_filter_index_fs5, vantrel_blade_multiscale_inference_with_filter_index_ifs5_gfs3},
    {7, vantrel_blade_inference_with_filter_index_fs7, vantrel_blade_multiscale_inference_with_filter_index_ifs7_gfs3},
    {9, vantrel_blade_inference_with_filter_index_fs9, vantrel_blade_multiscale_inference_with_filter_index_ifs9_gfs3},
    {11, vantrel_blade_inference_with_filter_index_fs11,
     vantrel_blade_multiscale_inference_with_filter_index_ifs11_gfs3},
};

struct Selection {
    bool quadruple, snr_buckets, soe_buckets;
    decltype(&vantrel_blade_multiscale_filter_selection_2taps) run;
};

constexpr Selection selections[] = {
    {false, false, false, vantrel_blade_multiscale_filter_selection_2taps},
    {false, true, false, vantrel_blade_multiscale_filter_selection_2taps_snrbuckets},
    {true, false, false, vantrel_blade_multiscale_filter_selection_2taps_quadruple},
    {true, true, false, vantrel_blade_multiscale_filter_selection_2taps_quadruple_snrbuckets},
    {true, false, true, vantrel_blade_multiscale_filter_selection_2taps_quadruple_soebuckets},
    {true, true, true, vantrel_blade_multiscale_filter_selection_2taps_quadruple_snrbuckets_soebuckets},
};

/// Null when there is none.
const Inference* inference_for(const BLADE_FilterBankConfig& config) {
    const auto found = std::ranges::find(inferences, config.filter_size, &Inference::filter_size);
    return found == std::end(inferences) ? nullptr : found;
}

Result<const Selection*> multiscale_selection_for(const BLADE_FilterBankConfig& config) {
    if (config.guide_filter_size == 3 && config.num_taps == 2 && inference_for(config)) {
        for (const Selection& selection : selections) {
            if (selection.quadruple == config.quadruple && selection.snr_buckets == config.snr_buckets &&
                selection.soe_buckets == config.soe_buckets) {
                return &selection;
            }
        }
    }
    return Error{
        .context = "blade",
        .message = fmt::format("Multiscale BLADE filter selection configuration not supported: taps={} quadruple={}",
                               config.num_taps, config.quadruple)};
}

/// Pipelines take their inputs without const, and only bring them to the device that they run on.
halide_buffer_t* in(const halide_buffer_t& buffer) { return const_cast<halide_buffer_t*>(&buffer); }

Result<void> result_of(int code) {
    if (code == 0) return {};
    return Error{.context = "blade", .message = "Denoising failed", .code = code, .reason = "halide pipeline error"};
}

std::string region(const halide_buffer_t& buffer) {
    return fmt::format("({},{}+{},{})", buffer.dim[0].min, buffer.dim[1].min, buffer.dim[0].extent,
                       buffer.dim[1].extent);
}

}  // namespace

Result<void> BLADE_FilterBank::filter_selection(const Image& input, FilterIndex& filter_index) const {
    return filter_selection(tap_weights_buffer_, input, filter_index);
}

Result<void> BLADE_FilterBank::filter_selection(const TapWeights& taps, const Image& input,
                                                FilterIndex& filter_index) const {
    if (num_taps != 2 || !inference_for(*this)) {
        return Error{.context = "blade",
                     .message = fmt::format("BLADE filter selection configuration not supported: fs={} taps={}",
                                            filter_size, num_taps)};
    }
    return result_of(vantrel_blade_filter_selection_2taps(in(input), in(taps), num_orientations, num_strengths,
                                                          min_strength, max_strength, num_coherences, min_coherence,
                                                          max_coherence, &filter_index));
}

Result<void> BLADE_FilterBank::inference(const Image& observed_image, const FilterIndex& filter_index,
                                         Image& filtered_image) const {
    const Inference* pipelines = inference_for(*this);
    if (!pipelines) {
        return Error{.context = "blade",
                     .message = fmt::format("BLADE inference configuration not supported: fs={}", filter_size)};
    }
    return result_of(
        pipelines->single_scale(in(observed_image), in(filter_index), in(input_filter_bank_), &filtered_image));
}

Result<void> BLADE_FilterBank::filter_selection_multiscale(const Image& input, const Image& guide,
                                                           FilterIndex& filter_index, float noise_amplitude) const {
    return filter_selection_multiscale(tap_weights_buffer_, input, guide, filter_index, noise_amplitude);
}

Result<void> BLADE_FilterBank::filter_selection_multiscale(const TapWeights& taps, const Image& input,
                                                           const Image& guide, FilterIndex& filter_index,
                                                           float noise_amplitude) const {
    if (spdlog::should_log(spdlog::level::trace)) {
        spdlog::trace("MS-blade[filter-selection]: input{}, guide{}, output{}", region(input), region(guide),
                      region(filter_index));
    }
    const auto selection = multiscale_selection_for(*this);
    if (!selection) return selection.error();
    return result_of((*selection)
                         ->run(in(input), in(guide), in(taps), num_orientations, num_strengths, min_strength,
                               max_strength, num_coherences, min_coherence, max_coherence, num_snrs, min_snr, max_snr,
                               num_soes, max_soe, noise_amplitude, &filter_index));
}

Result<void> BLADE_FilterBank::inference_multiscale(const Image& input, const Image& guide,
                                                    const FilterIndex& filter_index, Image& output) const {
    if (spdlog::should_log(spdlog::level::trace)) {
        spdlog::trace("MS-blade[inference]: input{}, guide{}, fib{}, output{}", region(input), region(guide),
                      region(filter_index), region(output));
    }
    const Inference* pipelines = inference_for(*this);
    if (!pipelines || guide_filter_size != 3) {
        return Error{.context = "blade",
                     .message = fmt::format("Multiscale BLADE inference configuration not supported: ifs={} gfs={} ",
                                            filter_size, guide_filter_size)};
    }
    return result_of(pipelines->multiscale(in(input), in(guide), in(input_filter_bank_), in(guide_filter_bank_),
                                           in(filter_index), &output));
}

Result<void> BLADE_FilterBank::check_multiscale_support() const {
    const auto selection = multiscale_selection_for(*this);
    if (!selection) return selection.error();
    return {};
}

}  // namespace vantrel::BLADE
