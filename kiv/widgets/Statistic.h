#pragma once

#include <cstdint>
#include <string>

#include "kiv/Component.h"

namespace kiv {

class Theme;

/// A number from 0 to 1 as a ring that fills clockwise from the top, with a short text inside.
class Statistic : public Component {
public:
    enum class ColorMode : int {
        /// The theme's text colour.
        text = 0,
        /// `color`.
        fixed = 1,
        /// By the value.
        red_to_green = 2,
        blue_to_violet = 3,
    };

    explicit Statistic(std::string label = {});

    void layout(DrawContext& context, LayoutPass pass) override;
    void draw(DrawContext& context) override;

    std::string label;
    float value = 0.0F;
    float diameter = 14.0F;
    ColorMode color_mode = ColorMode::text;
    std::uint32_t color = 0xBAFFFFFF;

private:
    std::uint32_t shown_color(const Theme& theme) const;
};

}  // namespace kiv
