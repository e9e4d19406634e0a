#pragma once

#include "kiv/Container.h"
#include "kiv/Label.h"

namespace quillfaren {

class Application;

namespace ui::components {

/// The row at the top of the window.
class Toolbar final : public kiv::Container {
public:
    explicit Toolbar(Application&) {
        debug_name = "Toolbar";
        flags.background = true;
        add<kiv::Label>("Quillfaren");
    }
};

}  // namespace ui::components
}  // namespace quillfaren
