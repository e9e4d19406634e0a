#include "vantrel/pipeline/detail/FastPipelinePrepareHandle.h"

#include "vantrel/jrs/Job.h"

namespace vantrel::pipeline {

template <typename Visit>
void FastPipelinePrepareHandle::for_each_prepared(const Visit& visit) const {
    const auto visit_for = [&](PrepareFlags flag, const auto&... resources) {
        if (flags & flag) ((resources ? visit(resources) : void()), ...);
    };
    for (const LevelEntry& level : level_entries) {
        visit_for(PREPARE_LOD_GPU_MEMORY, level.gpu_memory);
        visit_for(PREPARE_SOURCE_TEXTURES, level.src_texture_up_to_date);
    }
    visit_for(PREPARE_EFFECT_GPU_MEMORY, bilateral_grid_blurred_gpu_memory, bilateral_grid_cumsum_gpu_memory,
              highlight_ratios_gpu_memory);
    visit_for(PREPARE_EFFECT_TEXTURES, bilateral_grid_blurred_texture, bilateral_grid_cumsum_texture,
              highlight_ratios_texture);
}

void FastPipelinePrepareHandle::add_dependencies(jrs::Job& job) const {
    for_each_prepared([&](const auto& resource) { job.add_dependency(resource); });
}

bool FastPipelinePrepareHandle::is_ready() const {
    bool ready = true;
    for_each_prepared([&](const auto& resource) { ready = ready && resource.is_ready(); });
    return ready;
}

bool FastPipelinePrepareHandle::is_complete() const {
    constexpr int all_textures = PREPARE_SOURCE_TEXTURES | PREPARE_EFFECT_TEXTURES;
    return (flags & all_textures) == all_textures && is_ready();
}

}  // namespace vantrel::pipeline
