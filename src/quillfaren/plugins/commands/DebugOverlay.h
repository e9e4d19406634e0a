#pragma once

#include <cstdint>
#include <string>

namespace quillfaren {
class Application;
}

namespace quillfaren::plugins::commands {

/// Debug bits and the renderer's statistics, written over the interface while a debug bit or a switch below is set.
/// Main thread only.
struct DebugOverlay {
    /// Empty while there is nothing to show.
    std::string text(Application& application) const;
    /// Call it after the interface was recorded.
    void draw(Application& application) const;

    /// Switches for a developer's experiments.
    std::uint32_t debug_bits = 0;
    bool render_resources = false;
    bool render_jobs = false;
};

}  // namespace quillfaren::plugins::commands
