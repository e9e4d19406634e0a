#include "quillfaren/ui/components/CopyPopup.h"

#include <SDL3/SDL_events.h>

#include <iterator>

#include "kiv/layout/GridLayout.h"
#include "kiv/themes/Theme.h"
#include "kiv/widgets/Button.h"
#include "kiv/widgets/Checkbox.h"
#include "kiv/widgets/PieMenu.h"
#include "quillfaren/actions/adjustment_bundles.h"

namespace quillfaren::ui::components {
namespace {

constexpr struct {
    const char* label;
    const char* icon;
    std::uint64_t groups;
} bundles[] = {
    {"Quality\n&\nDetail", "\U000F00B5", adjustment_bundles::quality},
    {"Color\nCorrection", "\U000F05A8", adjustment_bundles::color_correction},
    {"Crop\n&\nStraighten", "\U000F0696", adjustment_bundles::crop},
    {"Style", "\U000F03D8", adjustment_bundles::style},
};
constexpr int bundle_count = std::ssize(bundles);

}  // namespace

CopyPopup::CopyPopup(std::uint64_t remembered, const kiv::Theme& theme) {
    debug_name = "Copy Popup";
    flags.background = flags.border = flags.shadow = false;
    only_children_hit = keeps_keys = true;

    menu = add<kiv::PieMenu>(bundle_count, 80.0F, 180.0F);
    for (int index = 0; const auto& bundle : bundles) {
        menu->set_item(index++, {.label = bundle.label,
                                 .icon = bundle.icon,
                                 .toggle = true,
                                 .toggled = (remembered & bundle.groups) == bundle.groups});
    }
    menu->add_item({.label = "Copy!", .icon = "\U000F018F", .on_select = [this] { copy_picked(); }})->tinted = true;

    auto* const row = add<kiv::Container>();
    // The row lies over photos of any brightness.
    row->flags.background = true;
    row->flags.rounding = 2;
    remember_checkbox = row->add<kiv::Checkbox>("Remember selection", remembered != 0);
    copy_all_button = row->add<kiv::Button>("\U000F012D", "Copy All");
    copy_all_button->tint = theme.light ? 0x32000000 : 0x32FFFFFF;
    copy_all_button->on_click = [this] { close_then(on_copy_all); };
    row->layout_strategy = kiv::make_grid_layout(
        {.cols = 2, .padding = {6, 6, 6, 6}, .spacing = {20, 6}, .flexible_x = true, .flexible_y = true});

    layout_strategy = kiv::make_grid_layout({.rows = 2, .spacing = {6, 20}, .flexible_x = true});
    listeners.emplace_back([this](const kiv::Event& event) {
        const bool is_key = event.sdl != nullptr && event.sdl->type == SDL_EVENT_KEY_DOWN;
        if (!is_key || event.sdl->key.key != SDLK_RETURN) return false;
        picked_groups() == 0 ? copy_all_button->click() : copy_picked();
        return true;
    });
}

std::uint64_t CopyPopup::picked_groups() const {
    std::uint64_t picked = 0;
    for (int i = 0; i < bundle_count; ++i) {
        if (menu->item(i).spec.toggled) picked |= bundles[i].groups;
    }
    return picked;
}

void CopyPopup::copy_picked() {
    const std::uint64_t picked = picked_groups();
    if (picked == 0) {
        for (int i = 0; i < bundle_count; ++i) menu->item(i).shake(1);
        return;
    }
    close_then([copy = on_copy, picked, remember = remember_checkbox->checked] { copy(picked, remember); });
}

}  // namespace quillfaren::ui::components
