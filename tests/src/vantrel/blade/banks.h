/*
 * Shared fixtures for tests: two constant configurations and the builders that turn configurations
 * into filter banks with made-up but predictable content. One builder sizes a single bank and
 * numbers its values; the other calls it for each configuration it is given and collects the banks
 * under one noise level. Nothing is random, so two calls with the same arguments give the same
 * values.
 */
#pragma once

#include "vantrel/blade/BLADE_Multiscale_FilterBank_Array.h"

namespace vantrel::BLADE {

/// 2 · 3 · 2 · 4 · 3 · 2 filters, and every field away from its default.
inline constexpr BLADE_FilterBankConfig small_config{.filter_size = 7,
                                                     .guide_filter_size = 3,
                                                     .num_taps = 2,
                                                     .tap_weights = {5, 6},
                                                     .num_orientations = 2,
                                                     .num_strengths = 3,
                                                     .min_strength = 0.1f,
                                                     .max_strength = 2,
                                                     .num_coherences = 2,
                                                     .min_coherence = 0.2f,
                                                     .max_coherence = 0.6f,
                                                     .snr_buckets = true,
                                                     .num_snrs = 3,
                                                     .min_snr = 1,
                                                     .max_snr = 9,
                                                     .noise_level = 0.5f,
                                                     .soe_buckets = true,
                                                     .num_soes = 2,
                                                     .max_soe = 3,
                                                     .quadruple = true};

/// One filter of one weight.
inline constexpr BLADE_FilterBankConfig tiny_config{.filter_size = 1, .num_orientations = 1};

/// All its filters differ. They keep the brightness, about.
inline BLADE_FilterBank make_bank(const BLADE_FilterBankConfig& config) {
    BLADE_FilterBank bank;
    bank.resize_filters(config);
    // One step runs on through the values of all filters, so variances and residuals keep rising
    // from filter to filter. For weights it is taken modulo 293, whose remainders 0 to 292 average
    // 146. Dividing by 146 and by the number of weights gives weights of about 1 / num_weights on
    // average, which add up to about 1.
    for (int step = 0; BLADE_Filter & filter : bank.filters) {
        for (float& weight : filter.weights)
            weight = static_cast<float>(++step % 293) / 146 / static_cast<float>(config.num_weights());
        for (float& variance : filter.variances) variance = static_cast<float>(++step);
        filter.residual = ++step;
    }
    // Comes after the last write to the filters; keep that order when values are added.
    bank.update_halide_buffers();
    return bank;
}

// The banks stand in the order of the configurations. An empty list gives an array without banks,
// which a test uses as an unusable one.
inline BLADE_Multiscale_FilterBank_Array make_array(std::initializer_list<BLADE_FilterBankConfig> configs,
                                                    float noise_level) {
    BLADE_Multiscale_FilterBank_Array array{.filter_banks = {}, .noise_level = noise_level};
    for (const auto& config : configs) array.filter_banks.push_back(make_bank(config));
    return array;
}

}  // namespace vantrel::BLADE
