#pragma once

#include <functional>
#include <string>

namespace quillfaren {

class Application;

namespace ui {

/// Asks before something is lost that nothing brings back, and acts only on a yes. `icon` is that of the action.
void ask(Application& application, const char* icon, std::string question, const char* yes, std::function<void()> act);

}  // namespace ui
}  // namespace quillfaren
