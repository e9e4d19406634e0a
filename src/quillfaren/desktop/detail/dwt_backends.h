#pragma once

#include <chrono>
#include <memory>
#include <string>

namespace quillfaren::dwt {

/// One desktop's way to its "disable while typing" setting.
class Backend {
public:
    virtual ~Backend() = default;

    /// Names the touchpads that have the feature on, in words that `write_state` understands in a later run too. Empty
    /// when there are none or the desktop does not answer.
    virtual std::string find_enabled() = 0;
    /// Switches the feature of these touchpads. Returns whether the desktop has done so.
    virtual bool write_state(const std::string& touchpads, bool on) = 0;
};

std::unique_ptr<Backend> open_hyprland(std::string socket_path, std::chrono::milliseconds timeout);
std::unique_ptr<Backend> open_sway(std::string socket_path, std::chrono::milliseconds timeout);
/// These two give null when a library or the setting is missing.
std::unique_ptr<Backend> open_gnome();
std::unique_ptr<Backend> open_x11();

}  // namespace quillfaren::dwt
