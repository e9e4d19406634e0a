#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <map>
#include <string>
#include <utility>

#include "gfx/renderer.h"
#include "vantrel/common/Result.h"
#include "vantrel/gpu/detail/shader_files.h"

namespace vantrel::gpu {

/// Fragment shaders that draw the photo's rectangle.
enum class EffectsShader : std::uint8_t {
    process,
    blur_tones_along_rows,
    blur_tones_along_columns,
    blur_colors_along_rows,
    blur_colors_along_columns,
};
inline constexpr std::size_t effects_shader_count = 5;

/// The programs of the effects, from the files beside the executable. Programs are made when an edit first needs their
/// features. GPU thread only.
class EffectsPrograms {
public:
    /// Reads all files and tries their shaders.
    static Result<EffectsPrograms> load();

    /// `features` are bits of EffectsFeature.
    Result<gfx::ProgramHandle> get(EffectsShader shader, std::uint32_t features);
    gfx::ProgramHandle gradients() const { return gradients_.get(); }

    const std::string& vertex_source() const { return vertex_source_; }
    std::string fragment_source(EffectsShader shader, std::uint32_t features) const;

private:
    std::string vertex_source_;
    Shader vertex_shader_;
    /// With the #version line first.
    std::array<std::string, effects_shader_count> sources_;
    std::map<std::pair<EffectsShader, std::uint32_t>, Program> programs_;
    Program gradients_;
};

}  // namespace vantrel::gpu
