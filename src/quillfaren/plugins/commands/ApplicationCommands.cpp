#include "quillfaren/plugins/commands/ApplicationCommands.h"

#include <SDL3/SDL_events.h>
#include <SDL3/SDL_video.h>

#include "quillfaren/Application.h"
#include "quillfaren/actions/Command.h"
#include "quillfaren/actions/KeyboardShortcut.h"
#include "quillfaren/desktop/WindowSystem.h"
#include "quillfaren/plugins/commands/move_rejected.h"
#include "quillfaren/settings/ApplicationSettings.h"
#include "quillfaren/ui/MainWindow.h"

namespace quillfaren::plugins::commands {
namespace {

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

    Command& move = *commands.emplace_back(make_command(
        all_workspaces, {"move_rejected"}, [](const std::string&, Application& app) { return move_rejected(app); }));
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
