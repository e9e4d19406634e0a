#include "quillfaren/ui/workspaces/DevelopWorkspace.h"

#include "kiv/Fill.h"
#include "quillfaren/Application.h"
#include "quillfaren/EventBus.h"

namespace quillfaren::ui::workspaces {

DevelopWorkspace::DevelopWorkspace(Application& owner)
    : Workspace(owner, develop_workspace, std::make_unique<kiv::Container>()) {
    root->debug_name = "Develop Workspace Root Container";
    root->add<kiv::Fill>(kiv::Vector2f{1, 1});
}

void DevelopWorkspace::set_edit(std::shared_ptr<photo::Edit> edit) {
    if (edit == edit_) return;
    edit_ = std::move(edit);
    application.event_bus().e_develop_edit_changed(edit_);
}

}  // namespace quillfaren::ui::workspaces
