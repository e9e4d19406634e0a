#pragma once

#include <string>

#include "kiv/Component.h"
#include "kiv/text/TextLayout.h"

namespace kiv {

/// Shows a text with inline icons.
class Label : public Component {
public:
    explicit Label(std::string text = {});

    void layout(DrawContext& context, LayoutPass pass) override;
    void draw(DrawContext& context) override;

    const std::string& text() const { return text_layout.text(); }
    /// Requests a layout, with which the text appears.
    void set_text(std::string text);
    /// Lays the new text out in the label's present size; ask for a layout when the size may change.
    void set_text(DrawContext& context, std::string text);

    TextLayout text_layout;
    /// The label may be narrower than its text, down to its widest word.
    bool wrap = false;
    /// The label may be as narrow as it must, and shows as many words as fit on one line.
    bool elide = false;
    bool justify = false;
    Alignment alignment;
    Margins margins;

private:
    void apply_style(const DrawContext& context);
    /// What the margins and the theme's padding take away.
    Vector2f outer_space(const DrawContext& context) const;
};

}  // namespace kiv
