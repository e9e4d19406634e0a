#pragma once

#include <functional>
#include <string>

#include "kiv/widgets/dialog.h"

namespace quillfaren {

class Application;

namespace ui {

/// Asks before something is lost that nothing brings back, and acts only on a yes, its last button. `icon` is that of
/// the action.
kiv::DialogWidgets ask(Application& application, const char* icon, std::string question, const char* yes,
                       std::function<void()> act);

}  // namespace ui
}  // namespace quillfaren
