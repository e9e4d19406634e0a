#include "vantrel/pipeline/detail/FastPipelinePrepareHandle.h"

#include <algorithm>

#include "vantrel/jrs/Job.h"

namespace vantrel::pipeline {
namespace {

template <typename T>
bool is_made(const jrs::ResRef<T>& resource) {
    return !resource || resource.is_ready();
}

}  // namespace

void FastPipelinePrepareHandle::add_dependencies(jrs::Job& job) const {
    for (const LevelEntry& level : level_entries) {
        if ((flags & PREPARE_LOD_GPU_MEMORY) && level.gpu_memory) job.add_dependency(level.gpu_memory);
        if ((flags & PREPARE_SOURCE_TEXTURES) && level.src_texture_up_to_date) {
            job.add_dependency(level.src_texture_up_to_date);
        }
    }
    if (flags & PREPARE_EFFECT_TEXTURES) {
        for (const auto* texture : effect_textures()) job.add_dependency(*texture);
    }
}

bool FastPipelinePrepareHandle::is_ready() const {
    return std::ranges::all_of(level_entries,
                               [this](const LevelEntry& level) {
                                   return (!(flags & PREPARE_LOD_GPU_MEMORY) || is_made(level.gpu_memory)) &&
                                          (!(flags & PREPARE_SOURCE_TEXTURES) || is_made(level.src_texture_up_to_date));
                               }) &&
           (!(flags & PREPARE_EFFECT_TEXTURES) ||
            std::ranges::all_of(effect_textures(), [](const auto* texture) { return is_made(*texture); }));
}

bool FastPipelinePrepareHandle::is_complete() const {
    constexpr int all_textures = PREPARE_SOURCE_TEXTURES | PREPARE_EFFECT_TEXTURES;
    return (flags & all_textures) == all_textures && is_ready();
}

}  // namespace vantrel::pipeline
