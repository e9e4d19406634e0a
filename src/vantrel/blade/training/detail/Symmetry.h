#pragma once

#include <utility>

#include "vantrel/blade/BLADE_FilterBankConfig.h"

namespace vantrel::BLADE {

/// A mirrored picture needs the mirrored filter. So only the filters of quadrant 0 with the orientations 0 to
/// `num_orientations` / 2 are learned, from the samples of all filters. The others are their mirror images.
class Symmetry {
public:
    /// The number of orientations must be even.
    Symmetry(const BLADE_FilterBankConfig& config, std::size_t filter) {
        Buckets buckets = config.decompose_index(filter);
        x_sign_ = buckets.quadrant % 2 == 0 ? 1 : -1;
        y_sign_ = buckets.quadrant / 2 == 0 ? 1 : -1;
        buckets.quadrant = 0;
        // Orientations count from one diagonal. Flipping an axis swaps the diagonals; transposing reverses the count.
        const int count = config.num_orientations;
        if (x_sign_ != y_sign_) buckets.orientation = (count + count / 2 - buckets.orientation) % count;
        is_transposed_ = buckets.orientation > count / 2;
        if (is_transposed_) buckets.orientation = count - buckets.orientation;
        learned_filter_ = config.compose_index(buckets);
    }

    std::size_t learned_filter() const { return learned_filter_; }

    /// Where the learned filter's next column and next row lie in a picture that has `stride` values in a row.
    std::pair<int, int> steps(int stride) const {
        return is_transposed_ ? std::pair{y_sign_ * stride, x_sign_} : std::pair{x_sign_, y_sign_ * stride};
    }

private:
    std::size_t learned_filter_;
    int x_sign_, y_sign_;
    bool is_transposed_;
};

}  // namespace vantrel::BLADE
