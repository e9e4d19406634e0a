#pragma once

#include "vantrel/pipeline/detail/frame_states.h"

namespace vantrel::pipeline {

/// What the tone effects and the highlight reconstruction read beside the photo itself. A texture without storage turns
/// off the effects that need it. Any thread.
jrs::ResRef<gpu::Texture> create_bilateral_grid_blurred_texture(SharedFastPipelineFrameState& shared, Engine& engine);
jrs::ResRef<gpu::Texture> create_bilateral_grid_cumsum_texture(SharedFastPipelineFrameState& shared, Engine& engine);
jrs::ResRef<gpu::Texture> create_highlight_ratio_map_texture(SharedFastPipelineFrameState& shared, Engine& engine);

}  // namespace vantrel::pipeline
