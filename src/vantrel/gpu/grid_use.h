#pragma once

namespace vantrel::pipeline {
struct RenderParameters;
}

namespace vantrel::gpu {

/// Whether an effect of the edit compares pixels with their surroundings in the bilateral grid.
bool reads_bilateral_grid(const pipeline::RenderParameters& parameters);

}  // namespace vantrel::gpu
