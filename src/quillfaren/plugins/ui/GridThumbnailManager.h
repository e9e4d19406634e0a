#pragma once

#include "quillfaren/Plugin.h"
#include "quillfaren/settings/Setting.h"

namespace quillfaren::plugins::ui {

/// Sees to it that the Grid's tiles in sight, and some rows around them, have pictures, and that no others do.
class GridThumbnailManager final : public Plugin {
public:
    explicit GridThumbnailManager(Application& owner);

    void e_setting_changed(const Setting& setting) override;
    void e_switched_to_grid() override { update_thumbnails(); }
    void e_layout_changed() override { update_thumbnails(); }
    void e_grid_scrolled() override;

private:
    void update_thumbnails();

    IntSetting extra_rows_;
    /// Where the Grid was scrolled to at the last update.
    float scroll_offset_ = 0;
};

}  // namespace quillfaren::plugins::ui
