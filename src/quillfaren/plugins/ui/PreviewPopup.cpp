#include "quillfaren/plugins/ui/PreviewPopup.h"

#include <SDL3/SDL_keycode.h>

#include "kiv/widgets/Image.h"
#include "quillfaren/Application.h"
#include "quillfaren/actions/KeyboardShortcut.h"
#include "quillfaren/ui/MainWindow.h"
#include "quillfaren/ui/components/PreviewPopup.h"
#include "quillfaren/ui/workspaces/GridWorkspace.h"

namespace quillfaren::plugins::ui {

PreviewPopup::PreviewPopup(Application& owner) : Plugin(owner, "PreviewPopup") {
    event_mask = keyboard_input | layout_events;
    auto& toggle = *shortcuts.emplace_back(std::make_shared<KeyboardShortcut>(grid_workspace, "Open preview"));
    toggle.add_combination({.keycode = SDLK_SPACE});
    toggle.action = [this](Application&) { popup_ != nullptr ? close() : open(); };
}

void PreviewPopup::open() {
    if (application.main_window().grid_workspace().focussed_tile_index() < 0) return;
    auto popup = std::make_unique<quillfaren::ui::components::PreviewPopup>();
    popup_ = popup.get();
    popup->on_close = [this] { popup_ = nullptr; };
    popup->image->spec = tile_image();
    // The tile's texture may be replaced between `update` and the frame.
    popup->image->spec_provider = [this] { return tile_image(); };
    application.main_window().gui().add_popup(std::move(popup));
}

void PreviewPopup::close() {
    if (popup_ != nullptr) popup_->close();
}

void PreviewPopup::update(float /*elapsed_seconds*/) {
    if (popup_ == nullptr) return;
    if (application.main_window().grid_workspace().focussed_tile_index() < 0) return close();
    if (const auto image = tile_image(); image != popup_->image->spec) popup_->image->set_image(image, true);
}

kiv::ImageSpec PreviewPopup::tile_image() const {
    const auto& grid = application.main_window().grid_workspace();
    const int index = grid.focussed_tile_index();
    if (index < 0 || !grid.photo_tile(index).syncer) return {};
    return grid.photo_tile(index).syncer->image_spec();
}

}  // namespace quillfaren::plugins::ui
