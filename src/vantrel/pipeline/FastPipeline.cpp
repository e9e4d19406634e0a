#include "vantrel/pipeline/FastPipeline.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "vantrel/Engine.h"
#include "vantrel/common/log.h"
#include "vantrel/gpu/gpu_object.h"
#include "vantrel/pipeline/detail/FastPipelinePrepareHandle.h"
#include "vantrel/pipeline/detail/effect_textures.h"
#include "vantrel/pipeline/detail/effects_job.h"
#include "vantrel/pipeline/detail/source_textures.h"

namespace vantrel::pipeline {
namespace {

constexpr int coarsest_level = SharedFastPipelineFrameState::LOD_SLOTS - 1;

SharedFastPipelineFrameState& shared_state_of(const EngineFrame& frame) {
    return static_cast<SharedFastPipelineFrameState&>(*frame.data_frame->shared_state);
}

void create_effect_textures(FastPipelinePrepareHandle& handle, Engine& engine) {
    SharedFastPipelineFrameState& shared = shared_state_of(*handle.frame);
    handle.bilateral_grid_blurred_texture = create_bilateral_grid_blurred_texture(shared, engine);
    handle.bilateral_grid_cumsum_texture = create_bilateral_grid_cumsum_texture(shared, engine);
    handle.highlight_ratios_texture = create_highlight_ratio_map_texture(shared, engine);
    auto& state = static_cast<FastPipelineFrameState&>(*handle.frame->state);
    handle.aux_textures = lock_or_make(
        state.aux_textures, [&] { return gpu::make_gpu_object<gpu::AuxTextures>(engine.jobs(), "aux_textures"); });
}

/// The finest level of detail that fits into a texture.
int finest_level_for_gpu(const ds::ColorInfo& photo) {
    const int limit = static_cast<int>(gfx::capabilities().max_texture_size);
    int level = 0;
    while (std::max(photo.width, photo.height) >> level > limit) ++level;
    return level;
}

/// Works out the geometry of the next render, and which levels of detail it reads.
Result<LevelSelection> resolve_view(EngineFrame& frame, const ds::ColorInfo& photo) {
    const int finest = std::max(frame.data_frame_lod_level, finest_level_for_gpu(photo));
    if (photo.width < 1 || photo.height < 1 || finest > coarsest_level) {
        return Error{.context = "gpu",
                     .message = "The graphics card can't show a photo of this size.",
                     .reason = fmt::format("{} × {} pixels", photo.width, photo.height)};
    }
    ViewGeometry& geometry = frame.geometry;
    if (!std::isfinite(geometry.zoom) || geometry.zoom < 0) geometry.zoom = 0;
    frame.photo.as_shot_white_xy = {photo.illuminant_guess[0], photo.illuminant_guess[1]};
    resolve_output_size(frame, *frame.adjustments, static_cast<std::uint32_t>(photo.width),
                        static_cast<std::uint32_t>(photo.height));
    const auto selection = select_levels(geometry.view_matrix(0, 0), finest, coarsest_level);
    log::pipeline().debug("LOD selection: ({}, {} : {}) ({} x {} => {} x {}) zoom: {}", selection.levels[0],
                          selection.levels[1], selection.fraction, photo.width, photo.height, frame.render_width,
                          frame.render_height, geometry.zoom);
    return selection;
}

void fail(const RenderRequest& request, const Error& error) {
    request.done.set_failed(error);
    if (request.restart) request.restart.set_failed(error);
}

}  // namespace

PooledPtr<PipelineFrameState> FastPipeline::create_shared_frame_state(std::string_view data_frame_name,
                                                                      const AllocatorRef& allocator) {
    return make_pooled<SharedFastPipelineFrameState>(allocator, std::string(data_frame_name), allocator);
}

PooledPtr<PipelineFrameState> FastPipeline::create_frame_state(std::string_view /*frame_name*/,
                                                               const AllocatorRef& allocator) {
    return make_pooled<FastPipelineFrameState>(allocator);
}

std::shared_ptr<gpu::FrameBuffer> FastPipeline::frame_buffer(EngineFrame& frame, Engine& engine) {
    return lock_or_make(static_cast<FastPipelineFrameState&>(*frame.state).frame_buffer,
                        [&] { return gpu::make_gpu_object<gpu::FrameBuffer>(engine.jobs(), "frame_buffer"); });
}

std::shared_ptr<PipelinePrepareHandle> FastPipeline::prepare(const std::shared_ptr<EngineFrame>& frame,
                                                             std::uint8_t flags, Engine& engine,
                                                             std::shared_ptr<jrs::SemaphoreToken> token) {
    auto handle = std::make_shared<FastPipelinePrepareHandle>(flags, frame);
    for (int lod = frame->data_frame_lod_level; lod <= coarsest_level; ++lod) {
        const auto index = static_cast<std::size_t>(lod);
        if (flags & PREPARE_LOD_GPU_MEMORY) {
            handle->level_entries[index].gpu_memory =
                create_raw_image_gpu_memory(frame, shared_state_of(*frame).lod_slots[index], engine, token);
        }
        if (flags & PREPARE_SOURCE_TEXTURES) create_src_texture(*handle, lod, engine, token);
    }
    if (flags & PREPARE_EFFECT_TEXTURES) create_effect_textures(*handle, engine);
    return handle;
}

void FastPipeline::render(RenderRequest request, Engine& engine) {
    const auto handle = std::static_pointer_cast<FastPipelinePrepareHandle>(request.prepared);
    const auto& frame = handle->frame;
    const auto selection = resolve_view(*frame, request.color_info);
    if (!selection) {
        fail(request, selection.error());
        return;
    }
    for (const int lod : selection->levels) create_src_texture(*handle, lod, engine, request.semaphore_token);
    create_effect_textures(*handle, engine);

    auto job = jrs::make_job(engine.jobs(), "per_pixel_effects", frame->name);
    job->kind = jrs::Job::Kind::GPU;
    job->weight = frame->job_weight;
    // Before uploads that this picture doesn't wait for.
    job->priority_function = create_priority_indicator(frame, EngineDataFrame::lod_count);
    job->semaphore_token = std::move(request.semaphore_token);
    for (const int lod : selection->levels) {
        job->add_dependency(handle->level_entries[static_cast<std::size_t>(lod)].src_texture_up_to_date);
    }
    job->add_dependency(handle->bilateral_grid_blurred_texture);
    job->add_dependency(handle->bilateral_grid_cumsum_texture);
    job->add_dependency(handle->highlight_ratios_texture);
    job->set_products(request.done);
    job->set_task([input = EffectsJobInput{.engine = engine,
                                           .prepared = handle,
                                           .frame_buffer = frame_buffer(*frame, engine),
                                           .target = std::move(request.target),
                                           .color_info = request.color_info,
                                           .selection = *selection}](jrs::ResRef<jrs::Signal>& done) {
        const auto drawn = draw_view(input);
        if (!drawn) {
            done.set_failed(drawn.error());
            return jrs::Job::Status::FAILED;
        }
        done.produce();
        return jrs::Job::Status::SUCCESS;
    });
    job->submit();

    // Nothing is left out of this picture that would be worth drawing it again.
    if (request.restart) {
        request.restart.set_failed({.context = "render",
                                    .message = "The picture is complete.",
                                    .system_error = std::make_error_code(std::errc::operation_canceled)});
    }
}

}  // namespace vantrel::pipeline
