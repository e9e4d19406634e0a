#include "vantrel/gpu/detail/shader_files.h"

#include <span>

#include "vantrel/common/MappedFile.h"
#include "vantrel/common/log.h"
#include "vantrel/common/resource_path.h"

namespace vantrel::gpu {
namespace {

Result<Shader> load_shader(gfx::ShaderStage stage, const char* file_name) {
    const auto source = read_shader_file(file_name);
    if (!source) return source.error();
    return compile_shader(stage, *source, file_name);
}

}  // namespace

Result<std::string> read_shader_file(const char* file_name) {
    const auto path = resource_path("res/vantrel/shaders/glsl") / file_name;
    const auto file = MappedFile::open(path);
    if (!file || file->bytes().empty()) {
        log::general().critical("Could not load shader: {}", file_name);
        const std::error_code cause = file ? std::error_code{} : file.error().system_error;
        return Error{.context = "filesystem",
                     .message = "could not load shader file",
                     .system_error = cause,
                     .reason = file ? "file has size 0" : cause.message()};
    }
    log::general().debug("Read file '{}' of size {}.", path.native(), file->bytes().size());
    return std::string(reinterpret_cast<const char*>(file->bytes().data()), file->bytes().size());
}

Result<Shader> compile_shader(gfx::ShaderStage stage, const std::string& source, const char* file_name) {
    const auto shader = gfx::create_shader(stage, std::as_bytes(std::span(source)));
    if (shader) return Shader(*shader);
    log::general().critical("Shader invalid: {}", file_name);
    return shader.error();
}

Result<Program> load_compute_program(const char* file_name) {
    const auto shader = load_shader(gfx::ShaderStage::Compute, file_name);
    if (!shader) return shader.error();
    const auto program = gfx::create_program(shader->get());
    if (!program) return program.error();
    return Program(*program);
}

Result<Program> load_program(const char* vertex_file_name, const char* fragment_file_name) {
    const auto vertex = load_shader(gfx::ShaderStage::Vertex, vertex_file_name);
    if (!vertex) return vertex.error();
    const auto fragment = load_shader(gfx::ShaderStage::Fragment, fragment_file_name);
    if (!fragment) return fragment.error();
    const auto program = gfx::create_program(vertex->get(), fragment->get());
    if (!program) return program.error();
    return Program(*program);
}

}  // namespace vantrel::gpu
