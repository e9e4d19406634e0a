#include <algorithm>
#include <cstring>

#include "gfx/detail/Renderer.h"

namespace gfx {
namespace {

std::uint32_t floats_in(UniformType type) {
    switch (type) {
        case UniformType::Vec4:
            return 4;
        case UniformType::Mat3:
            return 9;
        case UniformType::Sampler:
            return 0;
    }
    return 0;
}

template <typename GetLength, typename GetText>
std::string read_log(GLuint id, GetLength get_length, GetText get_text) {
    GLint length = 0;
    get_length(id, GL_INFO_LOG_LENGTH, &length);
    std::string log(static_cast<std::size_t>(std::max(length, 1)), '\0');
    get_text(id, length, nullptr, log.data());
    log.resize(std::strlen(log.c_str()));
    return log;
}

bool is_sampler(GLenum type) {
    switch (type) {
        case GL_SAMPLER_2D:
        case GL_SAMPLER_3D:
        case GL_INT_SAMPLER_2D:
        case GL_INT_SAMPLER_3D:
        case GL_UNSIGNED_INT_SAMPLER_2D:
        case GL_UNSIGNED_INT_SAMPLER_3D:
            return true;
        default:
            return false;
    }
}

vantrel::Result<ProgramHandle> link(std::span<const ShaderHandle> shaders) {
    Renderer& r = renderer();
    Program program;
    program.id = glCreateProgram();
    for (const ShaderHandle shader : shaders) glAttachShader(program.id, r.shaders.get(shader).id);
    glLinkProgram(program.id);
    for (const ShaderHandle shader : shaders) glDetachShader(program.id, r.shaders.get(shader).id);
    GLint is_linked = 0;
    glGetProgramiv(program.id, GL_LINK_STATUS, &is_linked);
    if (!is_linked) {
        vantrel::Error error{.context = "renderer",
                             .message = "The shaders don't fit together.",
                             .reason = read_log(program.id, glGetProgramiv, glGetProgramInfoLog)};
        glDeleteProgram(program.id);
        return error;
    }

    GLint count = 0;
    glGetProgramiv(program.id, GL_ACTIVE_UNIFORMS, &count);
    for (GLuint i = 0; i < static_cast<GLuint>(count); ++i) {
        char name[256];
        GLint size = 0;
        GLenum type = 0;
        glGetActiveUniform(program.id, i, sizeof(name), nullptr, &size, &type, name);
        if (char* bracket = std::strchr(name, '[')) *bracket = '\0';
        const GLint location = glGetUniformLocation(program.id, name);
        if (location < 0) continue;
        if (std::strcmp(name, "u_modelViewProj") == 0) {
            program.model_view_projection = location;
        } else if (std::strcmp(name, "u_modelView") == 0) {
            program.model_view = location;
        } else {
            program.uses.push_back({.name = name,
                                    .location = location,
                                    .is_sampler = is_sampler(type),
                                    .count = static_cast<std::uint32_t>(size)});
        }
    }
    const ProgramHandle handle = r.programs.add(std::move(program));
    VANTREL_ASSERT(handle, "There are less than 65535 programs.");
    return handle;
}

}  // namespace

vantrel::Result<ShaderHandle> create_shader(ShaderStage stage, std::span<const std::byte> source) {
    Renderer& r = renderer();
    constexpr GLenum types[] = {GL_VERTEX_SHADER, GL_FRAGMENT_SHADER, GL_COMPUTE_SHADER};
    const Shader shader{glCreateShader(types[static_cast<std::size_t>(stage)])};
    const auto* text = reinterpret_cast<const GLchar*>(source.data());
    const auto length = static_cast<GLint>(std::find(source.begin(), source.end(), std::byte{0}) - source.begin());
    glShaderSource(shader.id, 1, &text, &length);
    glCompileShader(shader.id);
    GLint is_compiled = 0;
    glGetShaderiv(shader.id, GL_COMPILE_STATUS, &is_compiled);
    if (!is_compiled) {
        vantrel::Error error{.context = "renderer",
                             .message = "The shader doesn't compile.",
                             .reason = read_log(shader.id, glGetShaderiv, glGetShaderInfoLog)};
        glDeleteShader(shader.id);
        return error;
    }
    const ShaderHandle handle = r.shaders.add(shader);
    VANTREL_ASSERT(handle, "There are less than 65535 shaders.");
    return handle;
}

vantrel::Result<ProgramHandle> create_program(ShaderHandle vertex, ShaderHandle fragment) {
    return link(std::array{vertex, fragment});
}

vantrel::Result<ProgramHandle> create_program(ShaderHandle compute) { return link(std::array{compute}); }

void destroy(ShaderHandle handle) {
    Renderer* r = running_renderer();
    if (!r || !handle) return;
    glDeleteShader(r->shaders.get(handle).id);
    r->shaders.remove(handle);
}

void destroy(ProgramHandle handle) {
    Renderer* r = running_renderer();
    if (!r || !handle) return;
    glDeleteProgram(r->programs.get(handle).id);
    r->programs.remove(handle);
}

UniformHandle create_uniform(std::string_view name, UniformType type, std::uint32_t count) {
    Renderer& r = renderer();
    const auto [known, is_new] = r.uniform_names.try_emplace(std::string(name));
    if (!is_new) {
        Uniform& uniform = r.uniforms.get(known->second);
        VANTREL_ASSERT(uniform.type == type, "A uniform's name stands for one type.");
        uniform.count = std::max(uniform.count, count);
        ++uniform.owners;
        return known->second;
    }
    known->second = r.uniforms.add({.name = std::string(name), .type = type, .count = count});
    VANTREL_ASSERT(known->second, "There are less than 65535 uniforms.");
    ++r.names_version;
    return known->second;
}

void set_uniform(UniformHandle handle, std::span<const float> values) {
    Renderer& r = renderer();
    Uniform& uniform = r.uniforms.get(handle);
    const std::size_t element = floats_in(uniform.type);
    VANTREL_ASSERT(element > 0 && values.size() % element == 0 && values.size() <= element * uniform.count,
                   "The values are whole elements of the uniform.");
    uniform.values.assign(values.begin(), values.end());
    uniform.version = ++r.last_value_version;
}

void destroy(UniformHandle handle) {
    Renderer* r = running_renderer();
    if (!r || !handle) return;
    Uniform& uniform = r->uniforms.get(handle);
    if (--uniform.owners > 0) return;
    r->uniform_names.erase(uniform.name);
    r->uniforms.remove(handle);
    ++r->names_version;
}

}  // namespace gfx
