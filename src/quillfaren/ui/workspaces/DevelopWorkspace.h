#pragma once

#include <memory>

#include "quillfaren/ui/workspaces/Workspace.h"

namespace quillfaren {

namespace photo {
class Edit;
}

namespace ui::workspaces {

/// Shows one photo at a time.
class DevelopWorkspace final : public Workspace {
public:
    explicit DevelopWorkspace(Application& owner);

    /// Null when no photo is shown.
    const std::shared_ptr<photo::Edit>& edit() const { return edit_; }
    void set_edit(std::shared_ptr<photo::Edit> edit);

    std::shared_ptr<photo::Edit> focussed_edit() const override { return edit_; }

private:
    std::shared_ptr<photo::Edit> edit_;
};

}  // namespace ui::workspaces
}  // namespace quillfaren
