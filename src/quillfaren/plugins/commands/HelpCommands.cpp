#include "quillfaren/plugins/commands/HelpCommands.h"

#include <fmt/format.h>

#include "quillfaren/Application.h"
#include "quillfaren/actions/Command.h"
#include "quillfaren/actions/KeyboardShortcut.h"
#include "quillfaren/plugins/commands/DebugCommands.h"
#include "quillfaren/settings/ApplicationSettings.h"

namespace quillfaren::plugins::commands {
namespace {

/// Empty when the binding preset has no keys for it.
std::string describe(const KeyboardShortcut& shortcut, std::uint32_t preset) {
    std::string keys;
    for (const auto& combination : shortcut.combinations()) {
        if ((combination.preset_mask & preset) == 0) continue;
        keys += (keys.empty() ? "" : ", or ") + KeyboardShortcut::combination_to_string(combination);
    }
    return keys.empty() ? "" : fmt::format("{}: {}\n", keys, shortcut.label);
}

CommandResult list_keys(const std::string& /*line*/, Application& application) {
    const ApplicationSettings& settings = application.settings();
    const Plugin* const hidden =
        settings.debug_help_keyboard_debug.get() ? nullptr : application.find_plugin<DebugCommands>();
    const auto preset = static_cast<std::uint32_t>(settings.bindings_type.get());
    std::string listing;
    for (const auto& plugin : application.plugins()) {
        if (plugin.get() == hidden) continue;
        for (const auto& shortcut : plugin->shortcuts) {
            if ((shortcut->workspace_mask & application.workspace_type()) != 0) listing += describe(*shortcut, preset);
        }
        for (const auto& [workspace_mask, keys, label] : plugin->other_keys) {
            if ((workspace_mask & application.workspace_type()) != 0) listing += fmt::format("{}: {}\n", keys, label);
        }
    }
    return CommandResult::answer(std::move(listing));
}

/// The engine has the application's version, since both are built together.
CommandResult tell_version(const std::string& /*line*/, Application& /*application*/) {
    return CommandResult::answer(fmt::format("Quillfaren: {0} ({1})\nVantrel: {0} ({1})\n\nCompiler: {2}",
                                             QUILLFAREN_VERSION, QUILLFAREN_TOOLCHAIN, QUILLFAREN_COMPILER));
}

}  // namespace

HelpCommands::HelpCommands(Application& owner) : Plugin(owner, "HelpCommands") {
    commands = {make_command(all_workspaces, {"help_keyboard"}, list_keys),
                make_command(all_workspaces, {"version", "help_version"}, tell_version)};
}

}  // namespace quillfaren::plugins::commands
