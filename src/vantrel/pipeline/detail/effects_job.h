#pragma once

#include "vantrel/datasource/ColorInfo.h"
#include "vantrel/pipeline/detail/FastPipelinePrepareHandle.h"
#include "vantrel/pipeline/detail/level_selection.h"

namespace vantrel::pipeline {

/// What the last job of a render works on.
struct EffectsJobInput {
    Engine& engine;
    std::shared_ptr<FastPipelinePrepareHandle> prepared;
    std::shared_ptr<gpu::FrameBuffer> frame_buffer;
    std::shared_ptr<gpu::Texture> target;
    ds::ColorInfo color_info;
    LevelSelection selection;
};

/// Gives the target its size and draws the view into it. All source textures are up to date. GPU thread only.
Result<void> draw_view(const EffectsJobInput& input);

}  // namespace vantrel::pipeline
