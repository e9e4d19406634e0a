#include "quillfaren/plugins/ui/GridThumbnailManager.h"

#include <spdlog/spdlog.h>

#include <algorithm>
#include <cmath>

#include "kiv/widgets/Scroller.h"
#include "quillfaren/Application.h"
#include "quillfaren/plugins/ui/Grid.h"
#include "quillfaren/settings/ApplicationSettings.h"
#include "quillfaren/ui/MainWindow.h"
#include "quillfaren/ui/workspaces/GridWorkspace.h"

namespace quillfaren::plugins::ui {
namespace {

/// Scrolling by less changes nothing.
constexpr float scroll_step = 50;
constexpr int most_extra_rows = 100;

}  // namespace

GridThumbnailManager::GridThumbnailManager(Application& owner)
    : Plugin(owner, "GridThumbnailManager"), extra_rows_("grid_extra_rows_loaded", 2, 0, 4) {
    event_mask = application_events | layout_events | grid_events;
    extra_rows_.unit = "rows";
    extra_rows_.icon = "\U000F1C61";
    extra_rows_.tags = Setting::ui | Setting::performance;
    extra_rows_.help =
        "Sets the number of additional rows of thumbnails to be loaded in the Grid workspace, above and below the "
        "visible area. This helps with a smooth scrolling experience.";
    owner.settings().add_setting(extra_rows_);
}

void GridThumbnailManager::e_setting_changed(const Setting& setting) {
    if (&setting == &extra_rows_) update_thumbnails();
}

void GridThumbnailManager::e_grid_scrolled() {
    const float offset = application.main_window().grid_workspace().photo_scroller->get_content_offset().y;
    if (std::abs(offset - scroll_offset_) > scroll_step) update_thumbnails();
}

void GridThumbnailManager::update_thumbnails() {
    const auto& grid = application.main_window().grid_workspace();
    const auto& photos = *grid.photo_masonry;
    if (photos.tiles().empty()) {
        return spdlog::debug("GridThumbnailManager::update_thumbnails() : return because num_tiles() == 0");
    }
    // Before the first layout nobody knows what is in sight.
    if (photos.num_columns() < 1) return spdlog::debug("number of tiles per row should be resolved here.");
    grid.photo_scroller->update_content_viewport();
    scroll_offset_ = grid.photo_scroller->get_content_offset().y;

    const auto visible = photos.visible_tile_range();
    const int extra_tiles = photos.num_columns() * std::clamp(extra_rows_.get(), 0, most_extra_rows);
    for (auto* const tile : photos.tiles()) {
        auto& photo = static_cast<quillfaren::ui::components::EditTile&>(*tile);
        const int index = static_cast<int>(tile->index);
        if (index < visible.first - extra_tiles || index > visible.last + extra_tiles) {
            if (photo.render.signal) photo.unload();
        } else if (!photo.shown) {
            fire_render(application, photo);
        }
    }
}

}  // namespace quillfaren::plugins::ui
