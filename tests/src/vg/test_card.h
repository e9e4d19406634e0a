#pragma once

#include "vg/CommandList.h"
#include "vg/Context.h"
#include "vg/interface_fonts.h"

namespace vg {

inline constexpr float test_card_width = 900, test_card_height = 640;

struct TestCardParts {
    InterfaceFonts fonts{};
    ImageHandle image{};
};

/// A picture with every kind of drawing, to look at and to measure with.
void draw_test_card(CommandList& list, const TestCardParts& parts, bool dark);

/// 64 × 64 pixels: hues across, black lines every 8 pixels.
ImageHandle create_test_image(Context& context);

}  // namespace vg
