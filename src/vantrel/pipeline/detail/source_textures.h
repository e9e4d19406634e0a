#pragma once

#include "vantrel/EngineDataFrame.h"
#include "vantrel/pipeline/detail/FastPipelinePrepareHandle.h"
#include "vantrel/pipeline/detail/effect_textures.h"
#include "vantrel/pipeline/detail/level_parts.h"

namespace vantrel::pipeline {

/// Writes a rectangle of a level of detail in the layout of a source texture. At level 0 the image must reach 3 pixels
/// beyond it where the photo does, and somebody must hold the photo's plain level 0. From a job that may run image
/// pipelines.
Result<void> convert_to_texels(const EngineDataFrameLOD& lod, const Rect& rect, const EngineDataFrame& photo,
                               const Engine& engine, std::uint8_t* texels);

/// Gives a source texture its storage. GPU thread only.
Result<void> allocate_source_texture(gpu::Texture& texture, int width, int height, const Engine& engine);

/// The same, soon, for a rectangle of level 0 that is still being loaded: a software renderer clears the storage, and
/// takes as long for that as the workers for the photo.
void allocate_while_loading(const std::shared_ptr<gpu::Texture>& texture, const Rect& rect,
                            const EffectRequest& request);

/// The weight of a job that uploads so many bytes for a view.
float upload_weight(std::size_t size_bytes, const EngineFrame& frame);

/// A level of detail in the layout of its source texture, converted when nobody holds it. Empty for one that is too
/// large for a texture. GPU thread only.
jrs::ResRef<MemoryBuffer<std::uint8_t>> create_raw_image_gpu_memory(const std::shared_ptr<EngineFrame>& frame,
                                                                    SharedPerLOD_FastPipelineFrameState& slot,
                                                                    Engine& engine,
                                                                    const std::shared_ptr<jrs::SemaphoreToken>& token);

/// Lets the handle hold the source texture of a level of detail, and uploads the level when no other handle holds it.
/// That of a level that is too large gets no storage. GPU thread only.
void create_src_texture(FastPipelinePrepareHandle& handle, int lod, Engine& engine,
                        const std::shared_ptr<jrs::SemaphoreToken>& token);

/// What the view should have of a level on the GPU to draw the box: all of it if that fits a texture. GPU thread only.
Rect choose_part(const FastPipelinePrepareHandle& handle, int lod, const Box& box, const ds::ColorInfo& photo,
                 bool realtime);

/// Lets the handle hold what `choose_part` has chosen, and uploads it unless it is there. GPU thread only.
SourcePart create_src_part(FastPipelinePrepareHandle& handle, int lod, const Rect& rect, const ds::ColorInfo& photo,
                           const EffectRequest& request);

}  // namespace vantrel::pipeline
