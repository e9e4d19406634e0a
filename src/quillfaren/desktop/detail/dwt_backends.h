#pragma once

#include <chrono>
#include <memory>
#include <string>

namespace quillfaren::dwt {

/// One desktop's way to its "disable while typing" setting.
class Backend {
public:
    virtual ~Backend() = default;

    /// Changes nothing, and returns false, unless the setting was read and is on.
    virtual bool switch_off() = 0;
    /// Undoes a `switch_off` that returned true.
    virtual void switch_on() = 0;
};

std::unique_ptr<Backend> open_hyprland(std::string socket_path, std::chrono::milliseconds timeout);
std::unique_ptr<Backend> open_sway(std::string socket_path, std::chrono::milliseconds timeout);
/// These two give null when a library or the setting is missing.
std::unique_ptr<Backend> open_gnome();
std::unique_ptr<Backend> open_x11();

}  // namespace quillfaren::dwt
