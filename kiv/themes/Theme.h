#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <string_view>

#include "kiv/geometry.h"

namespace kiv {

class Button;
class Checkbox;
class ChromaticityPicker;
class Combobox;
class ComboboxItem;
class Component;
class Container;
class CurveEditor;
class DrawContext;
class Label;
class PopoverSplitPane;
class Slider;
class TextField;

enum class Colorscheme : int {
    Dark = 0,
    Light = 1,
    /// Follows the desktop.
    Auto = 2,
};

/// A row of a list: a line between groups, or a text.
struct ListItem {
    bool is_separator = false;
    std::string_view text{};
};

/// The look of the interface: all colours and measures, and how each kind of widget is drawn. Main thread only.
///
/// Colours are packed 0xAABBGGRR. Widgets read the measures in their layout and hand themselves to the drawing
/// operations, so another theme restyles everything with the next frame.
class Theme {
public:
    virtual ~Theme() = default;

    /// Makes the colour brighter by `depth` nesting steps, or darker if `depth` is negative.
    virtual std::uint32_t shade(std::uint32_t color, int depth) const = 0;

    virtual void draw_container_background(DrawContext& context, Container& container) = 0;
    virtual void draw_container_border(DrawContext& context, Container& container) = 0;
    virtual void draw_button(DrawContext& context, Button& button) = 0;
    virtual void draw_checkbox(DrawContext& context, Checkbox& checkbox) = 0;
    virtual void draw_combobox_item(DrawContext& context, ComboboxItem& item) = 0;
    virtual void draw_combobox(DrawContext& context, Combobox& combobox) = 0;
    virtual void draw_curve_editor(DrawContext& context, CurveEditor& editor) = 0;
    virtual void draw_label(DrawContext& context, Label& label) = 0;
    /// A soft shadow around the component that leaves its inside clear.
    virtual void draw_popup_shadow(DrawContext& context, const Component& component) = 0;
    virtual void draw_list_item(DrawContext& context, const Component& component, const ListItem& item) = 0;
    /// The handle of a slider, for themes in which it has one.
    virtual void draw_knob(DrawContext& context, Slider& slider) = 0;
    virtual void draw_slider(DrawContext& context, Slider& slider) = 0;
    virtual void draw_text_field(DrawContext& context, TextField& field) = 0;
    virtual void draw_popover_split_pane(DrawContext& context, PopoverSplitPane& pane) = 0;
    /// `xyz_to_display` turns XYZ into linear display RGB, row by row; `display_encoding` is applied to each channel.
    virtual void draw_chromaticity_picker(DrawContext& context, ChromaticityPicker& picker,
                                          const std::array<float, 9>& xyz_to_display,
                                          const std::function<float(float)>& display_encoding) = 0;

    /// Derives all colours. `accent_hue` is a part of a full turn, `contrast` the step of `shade`. Asks for no redraw.
    virtual void apply_colorscheme(Colorscheme scheme, float accent_hue, float contrast) = 0;

    float font_size(int text_size) const;

    /// The scheme asked for.
    Colorscheme colorscheme = Colorscheme::Auto;
    /// The scheme in force.
    bool light = false;
    float accent_hue = 0.05F;
    float contrast = 0.2F;

    /// The unit of corner radii.
    float roundness = 3.0F;
    float spacing = 6.0F;
    std::array<float, 6> font_sizes{11, 13, 16, 19, 28, 52};
    /// The width of outlines. At 0, widgets that are highlighted or hold an error still have one.
    float border_width = 0.0F;
    float background_alpha = 0.5F;

    std::uint32_t shadow = 0;
    std::uint32_t background = 0;
    std::uint32_t background_alt = 0;
    std::uint32_t widget = 0;
    std::uint32_t widget_alt = 0;  ///< No caller in the program.
    std::uint32_t button = 0;
    std::uint32_t button_alt = 0;  ///< No caller in the program.
    std::uint32_t popup_background = 0;
    std::uint32_t text = 0;
    std::uint32_t error = 0;
    std::uint32_t accent = 0;
    std::uint32_t accent_vivid = 0;
    std::uint32_t complement = 0;
    std::uint32_t outline = 0;
    std::uint32_t highlight = 0;
    std::uint32_t outline_strong = 0;

    Vector2f button_padding;
    Vector2f text_field_padding;
    Vector2f label_padding;
    Vector2f slider_padding;
    /// How far the arrow sits from the right edge (x).
    Vector2f combobox_arrow_margin;
    float checkbox_size = 0.0F;
    float checkbox_gap = 0.0F;
    Vector2f list_item_padding;
    /// Thickness of the collapse handle (x) and of the splitter (y).
    Vector2f split_pane_handle;

    std::uint32_t curve_line = 0;
    std::uint32_t curve_line_shadow = 0;
    std::uint32_t curve_point = 0;
    std::uint32_t curve_point_halo = 0;
    std::uint32_t curve_point_selected = 0;
    std::uint32_t curve_point_selected_halo = 0;
    std::uint32_t text_shadow = 0;
};

}  // namespace kiv
