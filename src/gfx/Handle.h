#pragma once

#include <cstdint>

namespace gfx {

/// Names an object that the renderer or the vector-drawing context owns. A plain number: copying it copies no object,
/// and the number of a destroyed object is used again. `if (handle)` asks whether it names anything.
template <typename Tag>
struct Handle {
    static constexpr std::uint16_t none = 0xFFFF;

    std::uint16_t index = none;

    constexpr explicit operator bool() const { return index != none; }
    friend constexpr bool operator==(Handle, Handle) = default;
};

using TextureHandle = Handle<struct TextureTag>;
using FrameBufferHandle = Handle<struct FrameBufferTag>;
using ShaderHandle = Handle<struct ShaderTag>;
using ProgramHandle = Handle<struct ProgramTag>;
using UniformHandle = Handle<struct UniformTag>;
using BufferHandle = Handle<struct BufferTag>;

/// Views run in number order, 0 first.
using ViewId = std::uint16_t;

}  // namespace gfx
