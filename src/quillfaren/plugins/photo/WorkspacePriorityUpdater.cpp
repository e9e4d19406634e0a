#include "quillfaren/plugins/photo/WorkspacePriorityUpdater.h"

#include "quillfaren/Application.h"
#include "quillfaren/WorkspaceType.h"
#include "quillfaren/photo/EditSequence.h"

namespace quillfaren::plugins::photo {

WorkspacePriorityUpdater::WorkspacePriorityUpdater(Application& owner) : Plugin(owner, "WorkspacePriorityUpdater") {
    event_mask = layout_events;
}

void WorkspacePriorityUpdater::e_workspace_changed(int /*old_type*/, int new_type) {
    using Priorities = quillfaren::photo::LoadPriorities;
    if (!application.sequence() || new_type == configuration_workspace) return;
    const auto own_slot = new_type == grid_workspace ? Priorities::GRID_SLOT : Priorities::DEVELOP_SLOT;
    const auto active =
        static_cast<std::uint16_t>(1U << own_slot | 1U << Priorities::PRELOAD_SLOT | 1U << Priorities::PERMANENT_SLOT);
    for (const auto& edit : application.sequence()->edits) edit->active_slots = edit->photo()->active_slots = active;
}

}  // namespace quillfaren::plugins::photo
