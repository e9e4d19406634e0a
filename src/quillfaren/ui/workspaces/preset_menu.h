#pragma once

#include <string>

namespace quillfaren {
class Application;
}

namespace quillfaren::ui::workspaces {

/// Opens a menu at the mouse, from which the user renames or deletes a preset.
void spawn_preset_menu(Application& application, const std::string& preset);

}  // namespace quillfaren::ui::workspaces
