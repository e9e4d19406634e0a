#include "quillfaren/plugins/commands/ApplicationCommands.h"

#include <SDL3/SDL_events.h>
#include <SDL3/SDL_video.h>
#include <fmt/format.h>

#include <algorithm>

#include "quillfaren/Application.h"
#include "quillfaren/EventBus.h"
#include "quillfaren/actions/AutoEdit.h"
#include "quillfaren/actions/Command.h"
#include "quillfaren/actions/KeyboardShortcut.h"
#include "quillfaren/desktop/WindowSystem.h"
#include "quillfaren/export/Exporter.h"
#include "quillfaren/photo/EditSequence.h"
#include "quillfaren/photo/move_photo.h"
#include "quillfaren/settings/ApplicationSettings.h"
#include "quillfaren/ui/MainWindow.h"
#include "quillfaren/ui/workspaces/DevelopWorkspace.h"

namespace quillfaren::plugins::commands {
namespace {

using quillfaren::photo::Photo;

constexpr const char* rejected_folder = "rejected";

bool is_rejected(Photo& photo) {
    const auto edits = photo.edits();
    return !edits.empty() && std::ranges::all_of(edits, [](const auto& edit) { return edit->rejected; });
}

vantrel::Result<void> move_unless_busy(const Photo& photo, const std::filesystem::path& folder,
                                       const std::set<std::filesystem::path>& being_exported,
                                       const std::set<std::filesystem::path>& being_edited) {
    const char* const cause = being_exported.contains(photo.path) ? "it is still being exported"
                              : being_edited.contains(photo.path) ? "it still waits for AutoEdit"
                                                                  : nullptr;
    if (!cause) return quillfaren::photo::move_photo(photo, folder);
    return quillfaren::photo::cannot_move(photo.path, folder / photo.path.filename(), cause);
}

CommandResult move_rejected(const std::string& /*line*/, Application& application) {
    if (const auto edit = application.main_window().develop_workspace().edit()) {
        application.event_bus().e_edit_commit(edit);
    }
    const auto sequence = application.sequence();
    if (!sequence) return CommandResult::answer("No folder opened");
    application.finish_opening();
    // A photo that stays unsaved is not moved, and named below.
    static_cast<void>(application.finish_saving());

    const auto being_exported = application.exporter().photos_in_use();
    const auto being_edited = application.auto_edit().due_photos();
    int moved = 0;
    int failed = 0;
    std::string errors;
    for (const auto& photo : sequence->photos) {
        const auto folder = photo->path.parent_path();
        // A folder that is open with its sub-folders also shows what was moved before.
        const bool was_moved = folder != sequence->directory && folder.filename() == rejected_folder;
        if (was_moved || !is_rejected(*photo)) continue;
        if (const auto result = move_unless_busy(*photo, folder / rejected_folder, being_exported, being_edited)) {
            ++moved;
        } else {
            ++failed;
            errors += result.error().message + '\n';
        }
    }
    application.reload_directory();
    return {.error = failed > 0,
            .message = fmt::format("Moved {} photos successfully ({} failed).\n{}", moved, failed, errors),
            .close_command_bar = false};
}

void toggle_fullscreen(Application& application) {
    SDL_Window* const window = application.main_window().window();
    SDL_SetWindowFullscreen(window, (SDL_GetWindowFlags(window) & SDL_WINDOW_FULLSCREEN) == 0);
}

}  // namespace

ApplicationCommands::ApplicationCommands(Application& owner) : Plugin(owner, "ApplicationCommands") {
    event_mask = keyboard_input;
    const auto add = [this](std::vector<std::string> names, void (*action)(Application&)) -> Command& {
        return *commands.emplace_back(make_command(all_workspaces, std::move(names), always_ok(action)));
    };
    add({"grid", "g"}, [](Application& app) { app.main_window().switch_to_grid(); });
    add({"develop", "edit", "e", "d"}, [](Application& app) { app.main_window().develop_current_photo(); });
    add({"config", "settings"}, [](Application& app) { app.main_window().switch_to_configuration(); });
    add({"quit", "q"}, [](Application&) { request_quit(); }).harmless = false;
    add({"blender"}, [](Application& app) { app.settings().bindings_type.set(BindingsType::blender); });

    Command& move = *commands.emplace_back(make_command(all_workspaces, {"move_rejected"}, move_rejected));
    move.harmless = false;
    move.needs_full_name = true;

    auto& fullscreen = *shortcuts.emplace_back(std::make_shared<KeyboardShortcut>(all_workspaces, "fullscreen"));
    fullscreen.add_combination({.keycode = SDLK_F11})
        .add_combination({.modifiers = SDL_KMOD_ALT, .keycode = SDLK_RETURN});
    fullscreen.action = toggle_fullscreen;
    fullscreen.harmless = false;
    add({"fullscreen", "fs"}, toggle_fullscreen).harmless = false;
}

}  // namespace quillfaren::plugins::commands
