#pragma once

#include "quillfaren/actions/Command.h"

namespace quillfaren::plugins::commands {

/// Moves the open folder's rejected photos, with their edits, into the folder "rejected" beside them. On a slow drive
/// the move goes on after the command has returned, and the user is told of the result later. Main thread only.
CommandResult move_rejected(Application& application);

}  // namespace quillfaren::plugins::commands
