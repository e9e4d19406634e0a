#pragma once

#include "kiv/Fill.h"
#include "quillfaren/ui/workspaces/Workspace.h"

namespace quillfaren::ui::workspaces {

class GridWorkspace final : public Workspace {
public:
    explicit GridWorkspace(Application& owner) : Workspace(owner, grid_workspace, std::make_unique<kiv::Container>()) {
        root->debug_name = "Grid Workspace Root Container";
        root->add<kiv::Fill>(kiv::Vector2f{1, 1});
    }
};

}  // namespace quillfaren::ui::workspaces
