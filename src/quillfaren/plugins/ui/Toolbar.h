#pragma once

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
    void e_app_sequence_changing() override;
    void e_setting_changed(const Setting& setting) override;
    void e_sequence_filter_changed() override;

private:
    void show_work();
    void show_status();
};

}  // namespace quillfaren::plugins::ui
