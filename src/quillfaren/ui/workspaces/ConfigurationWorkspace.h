#pragma once

#include <array>

#include "quillfaren/ui/workspaces/Workspace.h"

namespace kiv {
class Button;
class GridLayout;
class Label;
}  // namespace kiv

namespace quillfaren {

class Setting;

namespace ui::components {
class SimpleConfigurationPanel;
}

namespace ui::workspaces {

/// All settings at the left, and at the right what is known of the one under the mouse.
class ConfigurationWorkspace final : public Workspace {
public:
    explicit ConfigurationWorkspace(Application& owner);

    /// Lists the settings that are registered by now.
    void rebuild();
    void on_setting_changed(const Setting& setting);

    components::SimpleConfigurationPanel* settings_panel = nullptr;
    kiv::Label* title_label = nullptr;
    kiv::Container* badge_row = nullptr;
    kiv::Label* description_label = nullptr;
    kiv::Label* values_label = nullptr;

private:
    void add_settings_panel();
    void add_information_panel();
    /// Null for none.
    void show_setting_info(const Setting* setting);
    void update_tag_badges(int tags);

    kiv::GridLayout* badge_layout_ = nullptr;
    /// One for each tag; null while it is not shown.
    std::array<kiv::Button*, 6> badges_{};
};

}  // namespace ui::workspaces
}  // namespace quillfaren
