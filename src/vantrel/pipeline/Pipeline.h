#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "vantrel/common/EngineMemoryPools.h"
#include "vantrel/datasource/ColorInfo.h"
#include "vantrel/jrs/ResRef.h"
#include "vantrel/jrs/SemaphoreToken.h"

namespace vantrel {

class Engine;
struct EngineFrame;
namespace gpu {
class FrameBuffer;
class Texture;
}  // namespace gpu

namespace pipeline {

class PipelinePrepareHandle;

/// What a pipeline keeps for a photo or a view.
class PipelineFrameState {
public:
    virtual ~PipelineFrameState() = default;
};

/// One picture to draw.
struct RenderRequest {
    /// The handle of the view to draw, from Engine::prepare.
    std::shared_ptr<PipelinePrepareHandle> prepared;
    /// Made with gpu::make_gpu_object; the render gives it its size and format.
    std::shared_ptr<gpu::Texture> target;
    /// The value of the color_info_resource in the photo's data frame.
    ds::ColorInfo color_info;
    /// Pending. Becomes ready when the picture is in the target, or fails. Letting it go cancels the render.
    jrs::ResRef<jrs::Signal> done;
    /// Draws without waiting for denoised parts of the photo or, if `restart` is set, for the highlight field. Any
    /// other render counts as a band of a larger picture, and starts denoising for that whole picture.
    bool realtime = false;
    /// May be empty. Of a realtime render: becomes ready when the same request would give a better picture. Fails when
    /// the picture is complete or can't be drawn.
    jrs::ResRef<jrs::Signal> restart;
    /// The photo's token, which limits how many photos are decoded at once.
    std::shared_ptr<jrs::SemaphoreToken> semaphore_token;
};

/// How views of photos get onto the GPU. The engine calls it.
class Pipeline {
public:
    virtual ~Pipeline() = default;

    /// Any thread.
    virtual PooledPtr<PipelineFrameState> create_shared_frame_state(std::string_view data_frame_name,
                                                                    const AllocatorRef& allocator) = 0;
    virtual PooledPtr<PipelineFrameState> create_frame_state(std::string_view frame_name,
                                                             const AllocatorRef& allocator) = 0;

    /// GPU thread only.
    virtual std::shared_ptr<PipelinePrepareHandle> prepare(const std::shared_ptr<EngineFrame>& frame,
                                                           std::uint8_t flags, Engine& engine,
                                                           std::shared_ptr<jrs::SemaphoreToken> token) = 0;
    virtual void render(RenderRequest request, Engine& engine) = 0;
    virtual std::shared_ptr<gpu::FrameBuffer> frame_buffer(EngineFrame& frame, Engine& engine) = 0;
};

}  // namespace pipeline
}  // namespace vantrel
