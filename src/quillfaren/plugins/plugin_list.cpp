#include "quillfaren/plugins/plugin_list.h"

#include <fmt/format.h>

#include "quillfaren/Plugin.h"
#include "quillfaren/actions/KeyboardShortcut.h"
#include "quillfaren/plugins/bindings/BeforeAfterToggler.h"
#include "quillfaren/plugins/bindings/BlenderGridBindings.h"
#include "quillfaren/plugins/bindings/DevelopBindings.h"
#include "quillfaren/plugins/bindings/GameControllerDevelopBindings.h"
#include "quillfaren/plugins/bindings/GradientsBindings.h"
#include "quillfaren/plugins/bindings/GridBindings.h"
#include "quillfaren/plugins/bindings/RatingBindings.h"
#include "quillfaren/plugins/bindings/ZoomBindings.h"
#include "quillfaren/plugins/bindings/blender/BlenderDevelopBindings.h"
#include "quillfaren/plugins/commands/ApplicationCommands.h"
#include "quillfaren/plugins/commands/ApplicationSettingsCommands.h"
#include "quillfaren/plugins/commands/DebugCommands.h"
#include "quillfaren/plugins/commands/DevelopCommands.h"
#include "quillfaren/plugins/commands/ExportCommand.h"
#include "quillfaren/plugins/commands/HelpCommands.h"
#include "quillfaren/plugins/photo/AdjustmentYanker.h"
#include "quillfaren/plugins/photo/AutoExporter.h"
#include "quillfaren/plugins/photo/BaseSequenceThumbnailKeepAliver.h"
#include "quillfaren/plugins/photo/EditSaver.h"
#include "quillfaren/plugins/photo/GridSelectedPhotoGuard.h"
#include "quillfaren/plugins/photo/MemoryKeeper.h"
#include "quillfaren/plugins/photo/PhotoCacher.h"
#include "quillfaren/plugins/photo/PhotoPreloader.h"
#include "quillfaren/plugins/photo/PhotoRefresher.h"
#include "quillfaren/plugins/photo/WorkspacePriorityUpdater.h"
#include "quillfaren/plugins/ui/ChangeTheme.h"
#include "quillfaren/plugins/ui/CommandBar.h"
#include "quillfaren/plugins/ui/Configuration.h"
#include "quillfaren/plugins/ui/Develop.h"
#include "quillfaren/plugins/ui/Grid.h"
#include "quillfaren/plugins/ui/GridPhotoPrioritizer.h"
#include "quillfaren/plugins/ui/GridThumbnailManager.h"
#include "quillfaren/plugins/ui/PresetSidebar.h"
#include "quillfaren/plugins/ui/PreviewPopup.h"
#include "quillfaren/plugins/ui/QuitQuestion.h"
#include "quillfaren/plugins/ui/SequenceFilter.h"
#include "quillfaren/plugins/ui/SliderHints.h"
#include "quillfaren/plugins/ui/Toolbar.h"
#include "quillfaren/plugins/ui/UISettings.h"
#include "quillfaren/plugins/ui/UsageHints.h"
#include "quillfaren/plugins/ui/UserInputVisualizer.h"

namespace quillfaren {
namespace {

template <typename P>
std::unique_ptr<Plugin> make(Application& application) {
    return std::make_unique<P>(application);
}

bool conflicting(const KeyboardShortcut::Combination& a, const KeyboardShortcut::Combination& b) {
    return (a.preset_mask & b.preset_mask) != 0 && a.modifiers == b.modifiers && a.scancode == b.scancode &&
           a.keycode == b.keycode && a.text == b.text;
}

void find_key_conflicts(const Plugin& a, const Plugin& b, std::vector<std::string>& messages) {
    for (const auto& shortcut_a : a.shortcuts) {
        for (const auto& shortcut_b : b.shortcuts) {
            if ((shortcut_a->workspace_mask & shortcut_b->workspace_mask) == 0) continue;
            for (const auto& keys_a : shortcut_a->combinations()) {
                for (const auto& keys_b : shortcut_b->combinations()) {
                    if (!conflicting(keys_a, keys_b)) continue;
                    messages.push_back(fmt::format("Conflicting keybindings in: {} and {}: {}", a.name, b.name,
                                                   KeyboardShortcut::combination_to_string(keys_a)));
                }
            }
        }
    }
}

}  // namespace

const std::vector<PluginFactory>& plugin_order() {
    // What shows input and hints comes first, then commands, bindings, the interface, photos, and the command bar last.
    static const std::vector<PluginFactory> order{
        make<plugins::ui::UserInputVisualizer>,
        make<plugins::ui::UsageHints>,
        make<plugins::commands::ApplicationCommands>,
        make<plugins::commands::ApplicationSettingsCommands>,
        make<plugins::commands::DevelopCommands>,
        make<plugins::commands::DebugCommands>,
        make<plugins::commands::ExportCommand>,
        make<plugins::bindings::DevelopBindings>,
        make<plugins::bindings::ZoomBindings>,
        make<plugins::bindings::BeforeAfterToggler>,
        make<plugins::bindings::blender::BlenderDevelopBindings>,
        make<plugins::bindings::GameControllerDevelopBindings>,
        make<plugins::bindings::RatingBindings>,
        make<plugins::bindings::GridBindings>,
        make<plugins::bindings::BlenderGridBindings>,
        make<plugins::bindings::GradientsBindings>,
        make<plugins::ui::Toolbar>,
        make<plugins::ui::QuitQuestion>,
        make<plugins::ui::Develop>,
        make<plugins::ui::Grid>,
        make<plugins::ui::Configuration>,
        make<plugins::ui::GridPhotoPrioritizer>,
        make<plugins::ui::GridThumbnailManager>,
        make<plugins::ui::ChangeTheme>,
        make<plugins::ui::UISettings>,
        make<plugins::ui::SliderHints>,
        make<plugins::ui::SequenceFilter>,
        make<plugins::ui::PresetSidebar>,
        make<plugins::ui::PreviewPopup>,
        make<plugins::photo::PhotoRefresher>,
        make<plugins::photo::PhotoPreloader>,
        make<plugins::photo::PhotoCacher>,
        make<plugins::photo::MemoryKeeper>,
        make<plugins::photo::GridSelectedPhotoGuard>,
        make<plugins::photo::BaseSequenceThumbnailKeepAliver>,
        make<plugins::photo::EditSaver>,
        make<plugins::photo::AdjustmentYanker>,
        make<plugins::photo::WorkspacePriorityUpdater>,
        make<plugins::photo::AutoExporter>,
        make<plugins::commands::HelpCommands>,
        make<plugins::ui::CommandBar>,
    };
    return order;
}

std::vector<std::string> find_key_conflicts(const std::vector<std::unique_ptr<Plugin>>& plugins) {
    std::vector<std::string> messages;
    for (std::size_t i = 0; i < plugins.size(); ++i) {
        for (std::size_t j = i + 1; j < plugins.size(); ++j) find_key_conflicts(*plugins[i], *plugins[j], messages);
    }
    return messages;
}

}  // namespace quillfaren
