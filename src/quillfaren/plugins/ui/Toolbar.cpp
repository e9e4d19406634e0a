#include "quillfaren/plugins/ui/Toolbar.h"

#include <SDL3/SDL_timer.h>
#include <fmt/format.h>

#include <utility>

#include "kiv/widgets/Button.h"
#include "kiv/widgets/Label.h"
#include "quillfaren/Application.h"
#include "quillfaren/export/Exporter.h"
#include "quillfaren/settings/ApplicationSettings.h"
#include "quillfaren/ui/MainWindow.h"
#include "quillfaren/ui/components/Toolbar.h"

namespace quillfaren::plugins::ui {
namespace {

constexpr std::uint64_t status_ms = 3000;

}  // namespace

Toolbar::Toolbar(Application& owner) : Plugin(owner, "ToolbarUI") { event_mask = application_events | layout_events; }

void Toolbar::update(float /*elapsed_seconds*/) {
    show_exports();
    show_status();
}

void Toolbar::show_exports() {
    Exporter& exporter = application.exporter();
    if (!exporter.exports().empty()) exporter.collect_finished();
    const std::size_t left = exporter.exports().size();
    if (left == std::exchange(shown_exports_, left)) return;
    application.main_window().toolbar().export_status_label->set_text(
        left > 0 ? fmt::format("\U000F051F \U000F0207 Exporting... ({} left)", left) : "");
}

void Toolbar::show_status() {
    const std::uint64_t set_at = application.status_time_ms();
    const bool is_current = !application.status_message().empty() && SDL_GetTicks() < set_at + status_ms;
    const std::uint64_t wanted = is_current ? set_at : 0;
    if (wanted == shown_status_time_ms_) return;
    shown_status_time_ms_ = wanted;
    application.main_window().toolbar().status_message_label->set_text(is_current ? application.status_message() : "");
    // Nothing else may happen until the message has to go.
    if (is_current) {
        start_animating();
    } else {
        stop_animating();
    }
}

void Toolbar::e_switched_to_grid() {
    auto& toolbar = application.main_window().toolbar();
    toolbar.workspace_buttons->select(toolbar.grid_button);
}

void Toolbar::e_switched_to_develop() {
    auto& toolbar = application.main_window().toolbar();
    toolbar.workspace_buttons->select(toolbar.develop_button);
}

void Toolbar::e_switched_to_configuration() {
    auto& toolbar = application.main_window().toolbar();
    toolbar.workspace_buttons->select(toolbar.config_button);
}

void Toolbar::e_setting_changed(const Setting& setting) {
    const auto& shows_frame_counter = application.settings().debug_rerender_indicator;
    if (&setting != &shows_frame_counter) return;
    application.main_window().toolbar().show_rerender_indicator(shows_frame_counter.get());
}

void Toolbar::e_sequence_filter_changed() {
    if (application.sequence()) application.main_window().toolbar().show_filter(*application.sequence());
}

}  // namespace quillfaren::plugins::ui
