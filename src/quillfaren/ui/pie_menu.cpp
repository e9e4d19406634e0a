#include "quillfaren/ui/pie_menu.h"

#include <utility>

#include "quillfaren/ui/MainWindow.h"

namespace quillfaren::ui {

void open_pie_menu(MainWindow& window, void* owner, std::vector<kiv::PieMenuItemSpec> items, PieRadii radii) {
    auto popup = std::make_unique<kiv::Popup>();
    popup->flags.background = popup->flags.border = popup->flags.shadow = false;
    popup->flags.depth = 0;
    popup->only_children_hit = popup->keeps_keys = true;
    auto* const menu = popup->add<kiv::PieMenu>(static_cast<int>(items.size()), radii.inner, radii.outer);
    for (int index = 0; kiv::PieMenuItemSpec & item : items) {
        item.on_select = [action = std::move(item.on_select), opened = popup.get()] { opened->close_then(action); };
        menu->set_item(index++, std::move(item));
    }
    window.set_popup(popup.get(), owner);
    window.gui().add_popup(std::move(popup))->place_at_mouse();
}

}  // namespace quillfaren::ui
