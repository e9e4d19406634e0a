#include "vantrel/pipeline/detail/level_selection.h"

#include <algorithm>
#include <cmath>

namespace vantrel::pipeline {

LevelSelection select_levels(double scale, int finest, int coarsest) {
    const double wanted = scale > 0 ? -std::log2(scale) : finest;
    const float level =
        std::clamp(static_cast<float>(wanted), static_cast<float>(finest), static_cast<float>(coarsest));
    const int first = static_cast<int>(level);
    return {.levels = {first, std::min(first + 1, coarsest), std::min(first + 2, coarsest)},
            .fraction = level - static_cast<float>(first)};
}

}  // namespace vantrel::pipeline
