#include "quillfaren/actions/wait_for_drive.h"

#include <memory>
#include <set>
#include <string>
#include <utility>

#include "kiv/Popup.h"
#include "kiv/widgets/Button.h"
#include "kiv/widgets/dialog.h"
#include "quillfaren/ui/MainWindow.h"

namespace quillfaren {
namespace {

void note(const SDL_Event& event, Typing& typed) {
    if (event.type == SDL_EVENT_TEXT_INPUT) {
        // SDL forgets it after the event.
        static std::set<std::string> texts;
        typed.emplace_back(event).text.text = texts.emplace(event.text.text).first->c_str();
    } else if (event.type == SDL_EVENT_KEY_UP || (event.type == SDL_EVENT_KEY_DOWN && !event.key.repeat)) {
        typed.push_back(event);
    }
}

}  // namespace

std::function<std::optional<Typing>()> show_waiting(Application& application, std::string message,
                                                    std::function<void()> on_cancel) {
    // It may name the action.
    application.show_status_message({});
    const auto dialog = kiv::create_dialog(
        application.main_window().gui(),
        {.icon = "\U000F0770", .message = std::move(message), .button_count = 1, .buttons = {{{.text = "Cancel"}}}});
    dialog.popup->comes_unasked = true;
    dialog.buttons[0]->on_click = [popup = dialog.popup] { popup->close(); };
    // Who goes on clicking or typing doesn't mean to call it off.
    dialog.popup->close_on_outside = false;
    dialog.buttons[0]->flags.highlighted = false;
    const auto typed = std::make_shared<Typing>();
    dialog.popup->listeners = {[popup = dialog.popup, typed](const kiv::Event& event) {
        if (!event.sdl) return false;
        const auto& key = event.sdl->key;
        const bool is_escape = key.type == SDL_EVENT_KEY_DOWN && key.key == SDLK_ESCAPE && !key.repeat;
        is_escape ? popup->close() : note(*event.sdl, *typed);
        return is_escape;
    }};
    const auto shown = std::make_shared<kiv::Popup*>(dialog.popup);
    dialog.popup->on_close = [shown, on_cancel = std::move(on_cancel)] {
        if (std::exchange(*shown, nullptr) && on_cancel) on_cancel();
    };
    return [shown, typed]() -> std::optional<Typing> {
        kiv::Popup* const popup = std::exchange(*shown, nullptr);
        if (!popup) return {};
        popup->close();
        return *typed;
    };
}

}  // namespace quillfaren
