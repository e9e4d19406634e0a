#pragma once

#include <chrono>
#include <memory>

/// Desktops ignore the touchpad for a moment after each key ("disable while typing", DWT). Quillfaren is worked with
/// keys and pointer at once, so it switches that off for as long as it has the focus.
namespace quillfaren::dwt {

class Backend;

/// Finds the desktop in the environment: Hyprland, Sway, GNOME or plain X11. On any other, and when the desktop does
/// not answer, it does nothing.
class Controller {
public:
    /// `timeout` bounds each exchange over a socket.
    explicit Controller(std::chrono::milliseconds timeout = std::chrono::seconds(1));
    /// Restores.
    ~Controller();

    /// Switches the feature off, if the desktop says that it is on.
    void disable();
    /// Switches on again what `disable` has switched off.
    void restore();

private:
    std::unique_ptr<Backend> backend_;
    bool disabled_ = false;
};

/// The one controller of the process; any thread. `disable` and `restore` act only between `init` and `shutdown`. Only
/// the program calls `init`, so an application in a test leaves the desktop alone.
void init();
void disable();
void restore();
/// Restores.
void shutdown();

}  // namespace quillfaren::dwt
