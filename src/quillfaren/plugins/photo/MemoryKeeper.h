#pragma once

#include <cstdint>
#include <optional>

#include "quillfaren/Plugin.h"

namespace quillfaren::plugins::photo {

/// Closes photos that are only kept ready when others need their memory, or when nobody has needed them for a while:
/// with the Grid in front, or while the window is minimised. For exports, shown photos close too.
class MemoryKeeper final : public Plugin {
public:
    explicit MemoryKeeper(Application& owner);

    void update(float elapsed_seconds) override;
    void e_workspace_changed(int old_type, int new_type) override;
    bool input_event(const SDL_Event& event) override;

private:
    void begin_rest();
    void end_rest();
    /// The photos seen last go first, then the neighbours from the farthest on. False when none is left.
    bool close_one() const;

    /// When the photos that are only kept ready are closed.
    std::optional<std::uint64_t> rest_due_ms_;
};

}  // namespace quillfaren::plugins::photo
