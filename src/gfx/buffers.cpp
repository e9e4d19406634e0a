#include "gfx/detail/Renderer.h"

namespace gfx {
namespace {

BufferHandle add_buffer(std::span<const std::byte> bytes, std::size_t size_bytes) {
    Buffer buffer{.size_bytes = size_bytes};
    glCreateBuffers(1, &buffer.id);
    glNamedBufferData(buffer.id, static_cast<GLsizeiptr>(size_bytes), bytes.data(), GL_DYNAMIC_DRAW);
    const BufferHandle handle = renderer().buffers.add(buffer);
    VANTREL_ASSERT(handle, "There are less than 65535 buffers.");
    return handle;
}

}  // namespace

GLuint create_vertex_array(std::span<const VertexAttribute> layout, GLuint buffer) {
    VANTREL_ASSERT(layout.size() <= 8, "A vertex has at most 8 attributes.");
    GLuint array = 0;
    glCreateVertexArrays(1, &array);
    GLuint stride = 0;
    for (GLuint i = 0; i < layout.size(); ++i) {
        const bool is_float = layout[i].type == VertexAttribute::Type::Float;
        glEnableVertexArrayAttrib(array, i);
        glVertexArrayAttribFormat(array, i, layout[i].components, is_float ? GL_FLOAT : GL_UNSIGNED_BYTE, !is_float,
                                  stride);
        glVertexArrayAttribBinding(array, i, 0);
        stride += layout[i].components * (is_float ? 4u : 1u);
    }
    glVertexArrayVertexBuffer(array, 0, buffer, 0, static_cast<GLsizei>(stride));
    return array;
}

BufferHandle create_vertex_buffer(std::span<const VertexAttribute> layout, std::span<const std::byte> vertices) {
    const BufferHandle handle = add_buffer(vertices, vertices.size());
    Buffer& buffer = renderer().buffers.get(handle);
    buffer.vertex_array = create_vertex_array(layout, buffer.id);
    return handle;
}

BufferHandle create_index_buffer(std::span<const std::uint32_t> indices) {
    return add_buffer(std::as_bytes(indices), indices.size_bytes());
}

BufferHandle create_storage_buffer(std::size_t size_bytes) {
    const BufferHandle handle = add_buffer({}, size_bytes);
    glClearNamedBufferData(renderer().buffers.get(handle).id, GL_R8UI, GL_RED_INTEGER, GL_UNSIGNED_BYTE, nullptr);
    return handle;
}

void update_buffer(BufferHandle handle, std::size_t offset_bytes, std::span<const std::byte> bytes) {
    const Buffer& buffer = renderer().buffers.get(handle);
    VANTREL_ASSERT(offset_bytes <= buffer.size_bytes && bytes.size() <= buffer.size_bytes - offset_bytes,
                   "The range lies in the buffer.");
    glNamedBufferSubData(buffer.id, static_cast<GLintptr>(offset_bytes), static_cast<GLsizeiptr>(bytes.size()),
                         bytes.data());
}

void replace_buffer(BufferHandle handle, std::span<const std::byte> bytes) {
    Buffer& buffer = renderer().buffers.get(handle);
    buffer.size_bytes = bytes.size();
    glNamedBufferData(buffer.id, static_cast<GLsizeiptr>(bytes.size()), bytes.data(), GL_STREAM_DRAW);
}

void destroy(BufferHandle handle) {
    Renderer* r = running_renderer();
    if (!r || !handle) return;
    const Buffer& buffer = r->buffers.get(handle);
    glDeleteBuffers(1, &buffer.id);
    if (buffer.vertex_array) glDeleteVertexArrays(1, &buffer.vertex_array);
    r->buffers.remove(handle);
}

}  // namespace gfx
