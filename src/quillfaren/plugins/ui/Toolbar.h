#pragma once

#include <cstddef>
#include <cstdint>

#include "quillfaren/Plugin.h"

namespace quillfaren::plugins::ui {

/// Keeps the row at the top of the window up to date.
class Toolbar final : public Plugin {
public:
    explicit Toolbar(Application& owner);

    void update(float elapsed_seconds) override;
    void e_switched_to_grid() override;
    void e_switched_to_develop() override;
    void e_switched_to_configuration() override;
    void e_setting_changed(const Setting& setting) override;
    void e_sequence_filter_changed() override;

private:
    void show_exports();
    void show_status();

    /// The number of exports in sight.
    std::size_t shown_exports_ = 0;
    /// When the status message in sight was set; 0 when there is none.
    std::uint64_t shown_status_time_ms_ = 0;
};

}  // namespace quillfaren::plugins::ui
