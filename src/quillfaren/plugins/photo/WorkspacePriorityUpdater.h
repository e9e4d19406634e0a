#pragma once

#include "quillfaren/Plugin.h"

namespace quillfaren::plugins::photo {

/// Lets those priorities of the photos count that belong to the workspace in sight.
class WorkspacePriorityUpdater final : public Plugin {
public:
    explicit WorkspacePriorityUpdater(Application& owner);

    void e_workspace_changed(int old_type, int new_type) override;
};

}  // namespace quillfaren::plugins::photo
