#pragma once

#include "kiv/themes/Theme.h"

namespace kiv {

/// The default theme.
class ModernTheme : public Theme {
public:
    ModernTheme();

    std::uint32_t shade(std::uint32_t color, int depth) const override;
    void draw_container_background(DrawContext& context, Container& container) override;
    void draw_container_border(DrawContext& context, Container& container) override;
    void draw_button(DrawContext& context, Button& button) override;
    void draw_checkbox(DrawContext& context, Checkbox& checkbox) override;
    void draw_combobox_item(DrawContext& context, ComboboxItem& item) override;
    void draw_combobox(DrawContext& context, Combobox& combobox) override;
    void draw_curve_editor(DrawContext& context, CurveEditor& editor) override;
    void draw_label(DrawContext& context, Label& label) override;
    void draw_popup_shadow(DrawContext& context, const Component& component) override;
    void draw_list_item(DrawContext& context, const Component& component, const ListItem& item) override;
    void draw_knob(DrawContext& context, Slider& slider) override;
    void draw_slider(DrawContext& context, Slider& slider) override;
    void draw_text_field(DrawContext& context, TextField& field) override;
    void draw_popover_split_pane(DrawContext& context, PopoverSplitPane& pane) override;
    void draw_chromaticity_picker(DrawContext& context, ChromaticityPicker& picker,
                                  const std::array<float, 9>& xyz_to_display,
                                  const std::function<float(float)>& display_encoding) override;
    void apply_colorscheme(Colorscheme scheme, float accent_hue, float contrast) override;

protected:
    /// The outline that tells a widget's state. Widgets have one only while they are highlighted, focused or in error,
    /// or when the theme outlines everything.
    struct StateOutline {
        std::uint32_t color = 0;
        float width = 0;
    };
    StateOutline state_outline(const Component& component) const;

    /// Icon and text.
    void draw_button_content(DrawContext& context, Button& drawn);
    /// The colours of the slider's `background`, in a rounded rectangle at the origin.
    static void draw_slider_gradient(DrawContext& context, const Slider& slider, Vector2f size, float radius);

private:
    void draw_button_face(DrawContext& context, const Button& drawn);
    /// Returns where the text begins.
    float draw_button_icon(DrawContext& context, Button& drawn);
    /// Draws the slider's icons, but none that would leave too little room for the value. Returns the x of the value's
    /// middle.
    float draw_slider_icons(DrawContext& context, const Slider& slider, float value_width) const;
    void draw_curve_background(DrawContext& context, const CurveEditor& editor);
    void draw_curve_lines(DrawContext& context, const CurveEditor& editor, float line_width);
    void draw_curve_points(DrawContext& context, const CurveEditor& editor, float line_width);
    void draw_field_text(DrawContext& context, const TextField& field);
    void draw_field_arrows(DrawContext& context, const TextField& field);
};

}  // namespace kiv
