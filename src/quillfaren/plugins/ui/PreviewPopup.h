#pragma once

#include "kiv/widgets/ImageSpec.h"
#include "quillfaren/Plugin.h"

namespace quillfaren::ui::components {
class PreviewPopup;
}

namespace quillfaren::plugins::ui {

/// Space shows the thumbnail under the Grid's cursor enlarged. The keys of the Grid go on working, and it follows.
class PreviewPopup final : public Plugin {
public:
    explicit PreviewPopup(Application& owner);

    void update(float elapsed_seconds) override;
    void e_workspace_changed(int /*old_type*/, int /*new_type*/) override { close(); }

private:
    void open();
    void close();
    /// What the tile under the cursor shows, also while that is only a sign: keys must not seem to rate another photo.
    kiv::ImageSpec tile_image() const;

    /// Null while closed. The interface owns it.
    quillfaren::ui::components::PreviewPopup* popup_ = nullptr;
};

}  // namespace quillfaren::plugins::ui
