#pragma once

#include <vector>

#include "kiv/widgets/PieMenu.h"

namespace quillfaren::ui {

class MainWindow;

struct PieRadii {
    float inner = 40;
    float outer = 130;
};

/// Opens a pie menu around the mouse as the window's one menu, see MainWindow::set_popup. Choosing an item closes it
/// and then runs the action.
void open_pie_menu(MainWindow& window, void* owner, std::vector<kiv::PieMenuItemSpec> items, PieRadii radii = {});

}  // namespace quillfaren::ui
