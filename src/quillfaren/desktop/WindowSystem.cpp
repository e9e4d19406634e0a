#include "quillfaren/desktop/WindowSystem.h"

#include <SDL3/SDL.h>
#include <spdlog/spdlog.h>
#include <unistd.h>

#include <csignal>
#include <string_view>

namespace quillfaren {
namespace {

vantrel::Error window_system_error(const char* message) {
    return {.context = "window system", .message = message, .reason = SDL_GetError()};
}

/// Leaves a signal alone that the user has the program ignore, as `nohup` does.
void handle_signal(int signal, void (*handler)(int)) {
    if (std::signal(signal, handler) == SIG_IGN) std::signal(signal, SIG_IGN);
}

/// A terminal that closes asks the program to quit, as SIGTERM does through SDL. Whoever read the log there is gone.
void survive_the_terminal() {
    handle_signal(SIGHUP, [](int) { ::kill(::getpid(), SIGTERM); });
    handle_signal(SIGPIPE, [](int) {});
}

}  // namespace

vantrel::Result<WindowSystem> WindowSystem::start(const char* video_driver) {
    SDL_SetHint(SDL_HINT_KEYCODE_OPTIONS, "none");
    SDL_SetHintWithPriority(SDL_HINT_VIDEO_DRIVER, "wayland,x11", SDL_HINT_DEFAULT);
    if (video_driver) SDL_SetHint(SDL_HINT_VIDEO_DRIVER, video_driver);
    if (!SDL_Init(SDL_INIT_EVENTS | SDL_INIT_VIDEO)) return window_system_error("There is no window system.");
    WindowSystem running;
    survive_the_terminal();

    const std::string_view driver = SDL_GetCurrentVideoDriver();
    spdlog::info("SDL version [compiled]: {}", SDL_VERSION);
    spdlog::info("SDL version [linked  ]: {}", SDL_GetVersion());
    spdlog::info("Window System: {}", driver);
    // SDL's other drivers show no window.
    if (driver != "wayland" && driver != "x11") return window_system_error("Unknown Window System.");

    SDL_SetEventEnabled(SDL_EVENT_DROP_FILE, true);
    if (!SDL_InitSubSystem(SDL_INIT_GAMEPAD)) {
        spdlog::error("Game controllers cannot be used: {}", SDL_GetError());
    }
    return running;
}

WindowSystem::~WindowSystem() {
    if (running_) SDL_Quit();
}

void request_quit() {
    SDL_Event quit{};
    quit.type = SDL_EVENT_QUIT;
    SDL_PushEvent(&quit);
}

}  // namespace quillfaren
