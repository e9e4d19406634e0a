#pragma once

#include "quillfaren/Plugin.h"

namespace quillfaren::plugins::commands {

/// Commands that switch workspaces, quit, fill the screen, and move rejected photos into the folder "rejected".
class ApplicationCommands final : public Plugin {
public:
    explicit ApplicationCommands(Application& owner);
};

}  // namespace quillfaren::plugins::commands
