#pragma once

#include "quillfaren/Plugin.h"

namespace quillfaren::plugins::photo {

/// Activates the photos' priorities for the workspace on screen, see photo::LoadPriorities.
class WorkspacePriorityUpdater final : public Plugin {
public:
    explicit WorkspacePriorityUpdater(Application& owner);

    void e_workspace_changed(int old_type, int new_type) override;
};

}  // namespace quillfaren::plugins::photo
