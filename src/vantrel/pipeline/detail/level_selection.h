#pragma once

#include <array>

namespace vantrel::pipeline {

/// The levels of detail that a render reads.
struct LevelSelection {
    /// The finest first. At the coarse end levels repeat.
    std::array<int, 3> levels{};
    /// Where the wanted scale lies between the first two.
    float fraction = 0;
};

/// For a view that shows the photo at the given scale; from `finest` to `coarsest`.
LevelSelection select_levels(double scale, int finest, int coarsest);

}  // namespace vantrel::pipeline
