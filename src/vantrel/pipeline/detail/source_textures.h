#pragma once

#include "vantrel/EngineDataFrame.h"
#include "vantrel/pipeline/detail/FastPipelinePrepareHandle.h"

namespace vantrel::pipeline {

/// A level of detail in the layout of its source texture, converted when nobody holds it. Any thread.
jrs::ResRef<MemoryBuffer<std::uint8_t>> create_raw_image_gpu_memory(const std::shared_ptr<EngineFrame>& frame,
                                                                    SharedPerLOD_FastPipelineFrameState& slot,
                                                                    Engine& engine,
                                                                    const std::shared_ptr<jrs::SemaphoreToken>& token);

/// Lets the handle hold the source texture of a level of detail, and uploads the level when no other handle holds it.
/// GPU thread only.
void create_src_texture(FastPipelinePrepareHandle& handle, int lod, Engine& engine,
                        const std::shared_ptr<jrs::SemaphoreToken>& token);

}  // namespace vantrel::pipeline
