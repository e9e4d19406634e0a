#pragma once

#include "kiv/Component.h"

namespace kiv {

/// Empty space. It is focusable, so that a press on it takes the focus away from a text field.
class Fill : public Component {
public:
    explicit Fill(Vector2f minimum_size = {1, 1});

    void layout(DrawContext& context, LayoutPass pass) override;
    void draw(DrawContext& context) override;

    /// The height in lines of ordinary text.
    float height_factor = 0.0F;
};

}  // namespace kiv
