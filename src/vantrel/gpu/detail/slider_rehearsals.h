#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "gfx/rehearsal.h"
#include "vantrel/gpu/EffectsRenderer.h"
#include "vantrel/gpu/detail/EffectsPrograms.h"

namespace vantrel::gpu {

/// The draws that this picture would need if a slider brought another effect into it or took one out, the most likely
/// first. `drawn_with` has the features of each program that draws a part of it.
std::vector<gfx::Rehearsal> slider_rehearsals(const EffectsInput& input, std::span<const std::uint32_t> drawn_with,
                                              const EffectsPrograms& programs);

}  // namespace vantrel::gpu
