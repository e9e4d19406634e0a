#pragma once

#include "kiv/Fill.h"
#include "quillfaren/ui/workspaces/Workspace.h"

namespace quillfaren::ui::workspaces {

class DevelopWorkspace final : public Workspace {
public:
    explicit DevelopWorkspace(Application& owner)
        : Workspace(owner, develop_workspace, std::make_unique<kiv::Container>()) {
        root->debug_name = "Develop Workspace Root Container";
        root->add<kiv::Fill>(kiv::Vector2f{1, 1});
    }
};

}  // namespace quillfaren::ui::workspaces
