#include "quillfaren/plugins/ui/Configuration.h"

#include "quillfaren/Application.h"
#include "quillfaren/ui/MainWindow.h"
#include "quillfaren/ui/workspaces/ConfigurationWorkspace.h"

namespace quillfaren::plugins::ui {

Configuration::Configuration(Application& owner) : Plugin(owner, "SimpleConfigurationPanel") {
    event_mask = application_events;
}

void Configuration::e_setting_changed(const Setting& setting) {
    application.main_window().configuration_workspace().on_setting_changed(setting);
}

}  // namespace quillfaren::plugins::ui
