#pragma once

#include <functional>

#include "vantrel/blade/BLADE_Checkpoint.h"
#include "vantrel/blade/BLADE_FilterBank.h"
#include "vantrel/blade/reports/color_scales.h"

/// For developers: what a bank has learned, and from how much. All of it goes to standard output, coloured for a
/// terminal. Without filters there are no tables.
namespace vantrel::BLADE {

void print_technical_overview(const BLADE_FilterBankConfig& config);

/// Shows one value of each filter as a coloured cell, in a row for each orientation. A second table has a row for each
/// strength, with the means of all orientations.
void print_bucket_table(const BLADE_FilterBankConfig& config, const std::function<float(std::size_t filter)>& value_of,
                        const ColorScale& scale);

/// Tables of the residuals and the sums of weights, and then every filter.
void print_filter_bank(const BLADE_FilterBank& bank);

void print_checkpoint_stats(const BLADE_Checkpoint& checkpoint);

}  // namespace vantrel::BLADE
