#pragma once

#include "kiv/themes/ModernTheme.h"

namespace kiv {

/// Smaller text, outlines everywhere, and flat buttons and sliders in greys.
class BlenderTheme : public ModernTheme {
public:
    BlenderTheme();

    void draw_button(DrawContext& context, Button& button) override;
    void draw_slider(DrawContext& context, Slider& slider) override;
};

}  // namespace kiv
