#pragma once

#include "kiv/Settings.h"
#include "kiv/themes/Theme.h"
#include "quillfaren/Plugin.h"
#include "quillfaren/settings/EnumSetting.h"

namespace quillfaren::plugins::ui {

/// What the user can set about the look and feel of the interface.
class UISettings final : public Plugin {
public:
    explicit UISettings(Application& owner);
    ~UISettings() override;

    bool input_event(const SDL_Event& event) override;
    void e_setting_changed(const Setting& setting) override;

    FloatSetting theme_roundness{"ui_theme_roundness", 3, 0, 10};
    IntSetting theme_border_width{"ui_theme_border_width", 0, 0, 2};
    EnumSettingT<kiv::Colorscheme> colorscheme{"ui_colorscheme", kiv::Colorscheme::Auto};
    FloatSetting theme_contrast{"ui_theme_contrast", 0.2F, -0.5F, 0.5F};
    FloatSetting theme_accent_hue{"ui_theme_accent_hue", 0.05F, 0, 1};
    FloatSetting additional_scroll_multiplier{"ui_additional_scroll_multiplier", 5, 0.3F, 40};
    FloatSetting additional_scaling{"ui_additional_scaling", 1, 1, 3};
    BoolSetting disable_dwt_automatically{"ui_disable_dwt_automatically", true};
    EnumSettingT<kiv::Settings::Quality> render_quality{"ui_render_quality", kiv::Settings::Quality::High};

private:
    void describe();
    void bind();
    void update_touchpad() const;

    /// False until the window's first focus event, which arrives after the settings are read.
    bool has_focus_ = false;
};

}  // namespace quillfaren::plugins::ui
