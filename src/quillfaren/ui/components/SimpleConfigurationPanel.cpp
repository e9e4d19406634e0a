#include "quillfaren/ui/components/SimpleConfigurationPanel.h"

#include <spdlog/spdlog.h>

#include <algorithm>
#include <utility>

#include "kiv/layout/GridLayout.h"
#include "kiv/widgets/Button.h"
#include "kiv/widgets/Fill.h"
#include "kiv/widgets/Label.h"
#include "quillfaren/settings/Setting.h"
#include "quillfaren/ui/components/setting_editors.h"

namespace quillfaren::ui::components {
namespace {

/// Icon, key, editor, reset button.
constexpr int column_count = 4;

}  // namespace

SimpleConfigurationPanel::SimpleConfigurationPanel() { debug_name = "Simple Configuration Panel"; }

void SimpleConfigurationPanel::build(std::vector<Setting*> settings) {
    clear();
    rows_.clear();
    hover(nullptr);

    std::ranges::sort(settings, {}, &Setting::key);
    const auto row_count = [this] { return static_cast<int>(children.size()) / column_count; };
    std::vector<kiv::GridCell> headings;
    std::string_view group;
    for (Setting* const setting : settings) {
        const auto prefix = std::string_view(setting->key).substr(0, setting->key.find('_'));
        if (prefix != std::exchange(group, prefix)) {
            headings.push_back({.row = row_count(), .colspan = column_count});
            add_heading(prefix);
        }
        add_row(*setting);
    }
    layout_strategy = kiv::make_grid_layout({.cols = column_count,
                                             .rows = row_count(),
                                             .padding = {10, 10, 10, 10},
                                             .spacing = {6, 6},
                                             .flexible_x = true,
                                             .flexible_y = true,
                                             .col_weights = {0, 0, 0.1F, 0},
                                             .cells = std::move(headings)});
    request_update(true, true);
}

void SimpleConfigurationPanel::add_heading(std::string_view prefix) {
    auto* const heading = add<kiv::Label>("\U000F0315 " + std::string(prefix));
    ++heading->flags.text_size;
    heading->alignment.vertical = vg::VerticalAlign::Bottom;
    heading->opacity = 0.3F;
    add<kiv::Fill>()->height_factor = 4;
    add_child(nullptr);
    add_child(nullptr);
}

void SimpleConfigurationPanel::add_row(Setting& setting) {
    if (setting.tags == 0) spdlog::warn("Setting does not have ANY tags: {}", setting.key);

    auto* const icon = add<kiv::Label>(setting.icon);
    ++icon->flags.text_size;
    icon->alignment = kiv::Alignment::centered();

    Row& row = rows_[&setting];
    row.key_label = add<kiv::Label>(setting.key);

    SettingEditor editor = create_editor(setting);
    row.refresh = std::move(editor.refresh);
    row.editor = add_child(std::move(editor.widget));
    row.editor->max_size.x = 300;

    row.reset_button = add<kiv::Button>("\U000F17B3", default_text(setting));
    // One long default must not widen the whole column.
    row.reset_button->max_size.x = 140;
    row.reset_button->text_layout.elide = true;
    row.reset_button->on_click = [&setting] { setting.reset(); };

    for (kiv::Component* const cell :
         std::initializer_list<Component*>{icon, row.key_label, row.editor, row.reset_button}) {
        cell->listeners.emplace_front([this, &setting](const kiv::Event& event) {
            if (event.mouse_enter) hover(&setting);
            return false;
        });
    }
    on_setting_changed(setting);
}

void SimpleConfigurationPanel::on_setting_changed(const Setting& setting) {
    const auto found = rows_.find(&setting);
    if (found == rows_.end()) return;
    const Row& row = found->second;
    row.refresh();
    row.key_label->flags.error = !setting.is_default();
    row.reset_button->opacity = setting.is_default() ? 0.5F : 1.0F;
}

bool SimpleConfigurationPanel::handle_event(kiv::Event event) {
    if (event.mouse_leave) hover(nullptr);
    return Container::handle_event(event);
}

void SimpleConfigurationPanel::hover(const Setting* setting) {
    if (setting != std::exchange(hovered_setting_, setting) && on_setting_hovered) on_setting_hovered(setting);
}

}  // namespace quillfaren::ui::components
