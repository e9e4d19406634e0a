#include "quillfaren/desktop/dwt.h"

#include <fmt/format.h>

#include <cstdlib>
#include <mutex>
#include <optional>
#include <string_view>
#include <utility>

#include "quillfaren/desktop/detail/dwt_backends.h"

namespace quillfaren::dwt {
namespace {

std::unique_ptr<Backend> detect(std::chrono::milliseconds timeout) {
    if (const char* instance = std::getenv("HYPRLAND_INSTANCE_SIGNATURE")) {
        const char* folder = std::getenv("XDG_RUNTIME_DIR");
        return open_hyprland(fmt::format("{}/hypr/{}/.socket.sock", folder ? folder : "/tmp", instance), timeout);
    }
    if (const char* socket = std::getenv("SWAYSOCK")) return open_sway(socket, timeout);
    const char* desktop = std::getenv("XDG_CURRENT_DESKTOP");
    if (desktop && std::string_view(desktop).find("GNOME") != std::string_view::npos) return open_gnome();
    return std::getenv("DISPLAY") ? open_x11() : nullptr;
}

/// Held during an exchange, so that a thread that fails restores only after a `disable` that is under way.
std::mutex mutex;
bool initialized = false;
/// Made on first use: who has switched this off loads none of the desktop's libraries for it.
std::optional<Controller> controller;

}  // namespace

Controller::Controller(std::chrono::milliseconds timeout) : backend_(detect(timeout)) {}

Controller::~Controller() { restore(); }

void Controller::disable() {
    if (backend_ && !disabled_) disabled_ = backend_->switch_off();
}

void Controller::restore() {
    if (std::exchange(disabled_, false)) backend_->switch_on();
}

void init() {
    const std::lock_guard lock(mutex);
    initialized = true;
}

void disable() {
    const std::lock_guard lock(mutex);
    if (!initialized) return;
    if (!controller) controller.emplace();
    controller->disable();
}

void restore() {
    const std::lock_guard lock(mutex);
    if (controller) controller->restore();
}

void shutdown() {
    const std::lock_guard lock(mutex);
    initialized = false;
    controller.reset();
}

}  // namespace quillfaren::dwt
