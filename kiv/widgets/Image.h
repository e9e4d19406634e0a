#pragma once

#include <cstdint>
#include <functional>

#include "kiv/Component.h"
#include "kiv/widgets/ImageSpec.h"

namespace kiv {

/// Shows an image, or a sign while it is loading or missing.
class Image : public Component {
public:
    Image();

    void layout(DrawContext& context, LayoutPass pass) override;
    void draw(DrawContext& context) override;

    /// Asks for a new layout when the size changes.
    void set_image(const ImageSpec& new_spec, bool redraw);
    void set_texture(vg::ImageHandle handle, std::uint32_t width, std::uint32_t height, bool redraw);

    /// May become narrower than the image is wide.
    bool shrinkable = false;
    /// The height follows the width, and the image is fitted into the component. Otherwise it is stretched.
    bool keep_aspect = true;
    float corner_radius = 0.0F;
    /// Thin lines along the edges, in themes with outlines.
    bool border = true;
    ImageSpec spec{.state = ImageSpec::State::Missing};
    /// If set, asked for the `spec` each time the image is drawn.
    std::function<ImageSpec()> spec_provider;

private:
    void draw_ready(DrawContext& context) const;
    void draw_missing(DrawContext& context) const;
    void draw_loading(DrawContext& context) const;
};

}  // namespace kiv
