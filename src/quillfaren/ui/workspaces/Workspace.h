#pragma once

#include <memory>
#include <vector>

#include "kiv/Container.h"
#include "quillfaren/WorkspaceType.h"

namespace quillfaren {

class Application;

namespace photo {
class Edit;
}

namespace ui::workspaces {

/// One of the three views that the window shows below its toolbar. It owns its tree of components, but lends it to the
/// window while it is shown. Main thread only.
class Workspace {
public:
    Workspace(Application& owner, WorkspaceType workspace_type, std::unique_ptr<kiv::Container> tree)
        : application(owner), type(workspace_type), root(tree.get()), hidden_root(std::move(tree)) {}
    Workspace(const Workspace&) = delete;
    Workspace& operator=(const Workspace&) = delete;
    virtual ~Workspace() = default;

    /// The edit that the user looks at; null when there is none.
    virtual std::shared_ptr<photo::Edit> focussed_edit() const { return nullptr; }
    /// The edits that an action of the user applies to, in the order in which they are shown.
    virtual std::vector<std::shared_ptr<photo::Edit>> selected_edits() const {
        const auto edit = focussed_edit();
        return edit ? std::vector{edit} : std::vector<std::shared_ptr<photo::Edit>>();
    }

    Application& application;
    const WorkspaceType type;
    /// Alive as long as the workspace, also while it is shown.
    kiv::Container* const root;
    /// Holds the tree while the workspace is not shown.
    kiv::ComponentPtr hidden_root;
};

}  // namespace ui::workspaces
}  // namespace quillfaren
