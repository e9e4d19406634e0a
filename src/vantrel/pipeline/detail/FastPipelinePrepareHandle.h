#pragma once

#include <array>
#include <memory>

#include "vantrel/pipeline/PipelinePrepareHandle.h"
#include "vantrel/pipeline/detail/frame_states.h"

namespace vantrel::pipeline {

/// GPU thread only, but for the destructor.
class FastPipelinePrepareHandle final : public PipelinePrepareHandle {
public:
    using PipelinePrepareHandle::PipelinePrepareHandle;

    void add_dependencies(jrs::Job& job) const override;
    bool is_ready() const override;
    bool is_complete() const override;

    struct LevelEntry {
        jrs::ResRef<MemoryBuffer<std::uint8_t>> gpu_memory;
        std::shared_ptr<gpu::Texture> src_texture;
        jrs::ResRef<jrs::Signal> src_texture_up_to_date;
    };
    /// By level of detail.
    std::array<LevelEntry, SharedFastPipelineFrameState::LOD_SLOTS> level_entries;

    jrs::ResRef<gpu::Texture> bilateral_grid_blurred_texture;
    jrs::ResRef<gpu::Texture> bilateral_grid_cumsum_texture;
    jrs::ResRef<gpu::Texture> highlight_ratios_texture;
    std::shared_ptr<gpu::AuxTextures> aux_textures;

private:
    std::array<const jrs::ResRef<gpu::Texture>*, 3> effect_textures() const {
        return {&bilateral_grid_blurred_texture, &bilateral_grid_cumsum_texture, &highlight_ratios_texture};
    }
};

}  // namespace vantrel::pipeline
