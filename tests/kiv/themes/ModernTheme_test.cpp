#include "kiv/themes/ModernTheme.h"

#include <gmock/gmock.h>

#include "kiv/color.h"
#include "kiv/themes/BlenderTheme.h"
#include "kiv/widgets/Button.h"
#include "kiv/widgets/Label.h"
#include "kiv/widgets/Slider.h"
#include "tests/kiv/TestInterface.h"

namespace kiv {
namespace {

using testing::HasSubstr;
using testing::Not;

/// Each channel may be off by one.
void expect_color(std::uint32_t actual, std::uint32_t expected) {
    for (const unsigned shift : {0U, 8U, 16U, 24U}) {
        EXPECT_NEAR(static_cast<int>(actual >> shift & 0xFFU), static_cast<int>(expected >> shift & 0xFFU), 1)
            << std::hex << actual << " in place of " << expected;
    }
}

TEST(ModernTheme, derives_its_colours_from_the_accent_hue) {
    ModernTheme theme;
    theme.apply_colorscheme(Colorscheme::Dark, 0.05F, 0.2F);
    expect_color(theme.background, 0xFF272727);
    expect_color(theme.widget, 0xFF414069);
    expect_color(theme.button, 0xFF524F9B);
    expect_color(theme.accent, 0xFF7D75FF);
    expect_color(theme.complement, 0xFFB5AF00);
    theme.apply_colorscheme(Colorscheme::Light, 0.05F, 0.2F);
    expect_color(theme.widget, 0xFFACACD1);
    expect_color(theme.highlight, 0xFF341EAA);
}

TEST(color, arithmetic_keeps_alpha_and_range) {
    ModernTheme theme;
    EXPECT_EQ(theme.shade(0xFF808080, 0), 0xFF808080);
    EXPECT_EQ(theme.shade(0x80808080, 1), 0x80A0A0A0);
    EXPECT_EQ(theme.shade(0xFFFFFFFF, 3), 0xFFFFFFFF);
    EXPECT_EQ(saturate(0xFF7F7F7F), 0xFF7F7F7F);
    expect_color(mix(0x00000000, 0xFF0000FF, 0.5F), 0x7F00007F);
    expect_color(fade(0x80123456, 0.5F), 0x40123456);
}

TEST(BlenderTheme, tells_sliders_without_labels_apart) {
    TestInterface ui;
    ui.gui.set_theme(std::make_unique<BlenderTheme>());
    auto* const slider = ui.place<Slider>({{0, 0}, {100, 21}});
    const std::string plain_track = ui.context.backgrounds().describe();
    slider->value = 0.5F;
    slider->suffix = " EV";
    slider->set_background_color_tint_gradient(1);
    ui.frame();
    EXPECT_THAT(ui.context.texts().describe(), HasSubstr("0.50 EV"));
    EXPECT_NE(ui.context.backgrounds().describe(), plain_track);
}

TEST(drawing, opacity_multiplies_down_the_tree_and_hidden_parts_cost_nothing) {
    TestInterface ui;
    auto* const box = ui.root().add<Container>();
    box->opacity = 0.5F;
    auto* const label = box->add<Label>("shown");
    label->opacity = 0.5F;
    ui.frame();
    EXPECT_THAT(ui.context.texts().describe(), HasSubstr("0.25"));
    EXPECT_THAT(ui.context.texts().describe(), HasSubstr("shown"));
    label->position.x = -label->size.x;
    ui.frame();
    EXPECT_THAT(ui.context.texts().describe(), Not(HasSubstr("shown")));
}

}  // namespace
}  // namespace kiv
