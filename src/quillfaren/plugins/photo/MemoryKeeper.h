#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "quillfaren/Plugin.h"

namespace quillfaren::plugins::photo {

/// Closes photos that are only kept ready when others need their memory, or when nobody has needed them for a while:
/// with the Grid in front, or while the window is minimised.
class MemoryKeeper final : public Plugin {
public:
    explicit MemoryKeeper(Application& owner);

    void update(float elapsed_seconds) override;
    void e_develop_edit_changing(const std::shared_ptr<quillfaren::photo::Edit>& /*edit*/) override {
        is_picture_shown_ = false;
    }
    void e_develop_image_updated() override { is_picture_shown_ = true; }
    void e_workspace_changed(int old_type, int new_type) override;
    bool input_event(const SDL_Event& event) override;

private:
    /// For one that doesn't fit in beside the photo in Develop, once the user has seen that.
    void give_way_to_export();
    void begin_rest();
    void end_rest();
    /// The photos seen last go first, then the neighbours from the farthest on. False when none is left.
    bool close_one() const;

    /// When the photos that are only kept ready are closed.
    std::optional<std::uint64_t> rest_due_ms_;
    bool is_picture_shown_ = false;
    /// How often it was closed in vain, with so many exports left.
    int way_count_ = 0;
    std::size_t exports_left_ = 0;
};

}  // namespace quillfaren::plugins::photo
