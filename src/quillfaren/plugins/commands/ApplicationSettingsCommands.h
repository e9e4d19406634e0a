#pragma once

#include "quillfaren/Plugin.h"

namespace quillfaren::plugins::commands {

/// "set KEY VALUE", "toggle KEY" and "print_settings", for every registered setting.
class ApplicationSettingsCommands final : public Plugin {
public:
    explicit ApplicationSettingsCommands(Application& owner);
};

}  // namespace quillfaren::plugins::commands
