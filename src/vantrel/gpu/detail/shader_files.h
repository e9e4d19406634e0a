#pragma once

#include <string>

#include "gfx/renderer.h"
#include "vantrel/common/Result.h"

/// The shader files beside the executable. GPU thread only.
namespace vantrel::gpu {

using Shader = gfx::Owned<gfx::ShaderHandle>;
using Program = gfx::Owned<gfx::ProgramHandle>;

/// The source, with the #version line first.
Result<std::string> read_shader_file(const char* file_name);
/// The name is for the log.
Result<Shader> compile_shader(gfx::ShaderStage stage, const std::string& source, const char* file_name);

Result<Program> load_compute_program(const char* file_name);
Result<Program> load_program(const char* vertex_file_name, const char* fragment_file_name);

}  // namespace vantrel::gpu
