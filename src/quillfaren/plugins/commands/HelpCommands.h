#pragma once

#include "quillfaren/Plugin.h"

namespace quillfaren::plugins::commands {

/// "help_keyboard" lists the keys of the workspace on screen, "version" tells which build this is.
class HelpCommands final : public Plugin {
public:
    explicit HelpCommands(Application& owner);
};

}  // namespace quillfaren::plugins::commands
