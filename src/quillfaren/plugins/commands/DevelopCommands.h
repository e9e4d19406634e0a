#pragma once

#include "quillfaren/Plugin.h"

namespace quillfaren::plugins::commands {

/// Commands that rotate and reset the shown or selected photos, and go from one to the next.
class DevelopCommands final : public Plugin {
public:
    explicit DevelopCommands(Application& owner);
};

}  // namespace quillfaren::plugins::commands
