#pragma once

#include "quillfaren/actions/Command.h"

namespace quillfaren::plugins::commands {

/// Moves the open folder's rejected photos, with their edits, into its folder "rejected". On a slow drive that goes on
/// after the command, and the user hears of the outcome later. Main thread only.
CommandResult move_rejected(Application& application);

}  // namespace quillfaren::plugins::commands
