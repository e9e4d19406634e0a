#include "vantrel/pipeline/detail/effect_textures.h"

#include "vantrel/Engine.h"

namespace vantrel::pipeline {
namespace {

jrs::ResRef<gpu::Texture> without_storage(jrs::WeakResRef<gpu::Texture>& resource, Engine& engine) {
    const auto [texture, op] = resource.acquire(engine.jobs(), true);
    if (op == jrs::AcquireOp::CREATED) texture.produce(gpu::Texture{});
    return texture;
}

}  // namespace

jrs::ResRef<gpu::Texture> create_bilateral_grid_blurred_texture(SharedFastPipelineFrameState& shared, Engine& engine) {
    return without_storage(shared.bilateral_grid_blurred_texture, engine);
}

jrs::ResRef<gpu::Texture> create_bilateral_grid_cumsum_texture(SharedFastPipelineFrameState& shared, Engine& engine) {
    return without_storage(shared.bilateral_grid_cumsum_texture, engine);
}

jrs::ResRef<gpu::Texture> create_highlight_ratio_map_texture(SharedFastPipelineFrameState& shared, Engine& engine) {
    return without_storage(shared.highlight_ratios_texture, engine);
}

}  // namespace vantrel::pipeline
