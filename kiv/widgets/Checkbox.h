#pragma once

#include <functional>
#include <string>

#include "kiv/Component.h"

namespace kiv {

/// A box to tick, with its label at the right.
class Checkbox : public Component {
public:
    explicit Checkbox(std::string label = {}, bool checked = false);

    void layout(DrawContext& context, LayoutPass pass) override;
    void draw(DrawContext& context) override;

    bool checked;
    std::string label;
    /// Gets the new state after the user changed it.
    std::function<void(bool)> on_toggle;

private:
    bool on_event(const Event& event);
};

}  // namespace kiv
