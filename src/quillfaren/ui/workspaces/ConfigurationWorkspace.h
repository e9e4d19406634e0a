#pragma once

#include "kiv/widgets/Fill.h"
#include "quillfaren/ui/workspaces/Workspace.h"

namespace quillfaren::ui::workspaces {

class ConfigurationWorkspace final : public Workspace {
public:
    explicit ConfigurationWorkspace(Application& owner)
        : Workspace(owner, configuration_workspace, std::make_unique<kiv::Container>()) {
        root->debug_name = "Configuration Workspace Root Container";
        root->add<kiv::Fill>(kiv::Vector2f{1, 1});
    }
};

}  // namespace quillfaren::ui::workspaces
