#pragma once

#include "quillfaren/Plugin.h"
#include "quillfaren/settings/Setting.h"

namespace quillfaren::plugins::bindings::blender {
class BlenderDevelopBindings;
}

namespace quillfaren::plugins::ui {

/// Shows on each slider the key that picks it, at the left, and how the mouse drives it then, at the right. While the
/// user adjusts by key and mouse, only the sliders within reach have hints.
class SliderHints final : public Plugin {
public:
    explicit SliderHints(Application& owner);

    void e_adjusting_changed() override { update_hints(); }
    void e_setting_changed(const Setting& setting) override;

    BoolSetting ui_slider_hints{"ui_slider_hints", true};

private:
    void update_hints() const;

    const bindings::blender::BlenderDevelopBindings& bindings_;
};

}  // namespace quillfaren::plugins::ui
