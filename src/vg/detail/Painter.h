#pragma once

#include <array>
#include <functional>

#include "gfx/renderer.h"
#include "vg/DrawData.h"
#include "vg/detail/GlyphAtlas.h"

namespace vg {

/// Draws frames of triangles with the renderer.
class Painter {
public:
    Painter();

    /// `texture_of` gives an image's texture, or none where the image is gone. `width` and `height` are the view's size
    /// in pixels.
    void draw(gfx::ViewId view, float width, float height, const DrawData& data, GlyphAtlas& atlas,
              const std::function<gfx::TextureHandle(ImageHandle)>& texture_of);

private:
    void upload(GlyphAtlas& atlas);

    /// In the order of Batch::Kind.
    std::array<gfx::Owned<gfx::ProgramHandle>, 4> programs_{};
    gfx::Owned<gfx::UniformHandle> size_, gradient_, inner_, outer_, image_;
    gfx::Owned<gfx::BufferHandle> vertices_, indices_;
    gfx::Owned<gfx::TextureHandle> atlas_texture_{};
    std::uint32_t atlas_height_ = 0;
};

}  // namespace vg
