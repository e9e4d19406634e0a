#pragma once

namespace quillfaren {

/// What the window shows. The values are single bits, so that commands and shortcuts can name several at once.
enum WorkspaceType : int {
    grid_workspace = 1,
    develop_workspace = 2,
    configuration_workspace = 4,
    all_workspaces = 7,
};

}  // namespace quillfaren
