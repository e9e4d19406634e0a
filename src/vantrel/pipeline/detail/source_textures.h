#pragma once

#include "vantrel/EngineDataFrame.h"
#include "vantrel/pipeline/detail/FastPipelinePrepareHandle.h"

namespace vantrel::pipeline {

/// A rectangle of a level of detail in the layout of a source texture. At level 0 the image must reach 3 pixels beyond
/// it where the photo does, and somebody must hold the photo's plain level 0. From a job that may run image pipelines.
Result<Texels> convert_to_texels(const EngineDataFrameLOD& lod, const gpu::Texture::Rect& rect,
                                 const EngineDataFrame& photo, const Engine& engine);

/// Gives a source texture its storage. GPU thread only.
Result<void> allocate_source_texture(gpu::Texture& texture, int width, int height, const Engine& engine);

/// The weight of a job that uploads so many bytes for a view.
float upload_weight(std::size_t size_bytes, const EngineFrame& frame);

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
