#pragma once

#include <functional>
#include <string>

#include "kiv/ComponentPtr.h"

namespace quillfaren {

class Setting;

namespace ui::components {

/// A widget that writes each change of the user into its setting.
struct SettingEditor {
    kiv::ComponentPtr widget;
    /// Has the widget show the setting's value; it shows none before the first call.
    std::function<void()> refresh;
};

/// The widget for the setting's kind; a plain label for a kind that has none. Main thread only.
SettingEditor create_editor(Setting& setting);

/// The setting's default as the user reads it.
std::string default_text(const Setting& setting);

}  // namespace ui::components
}  // namespace quillfaren
