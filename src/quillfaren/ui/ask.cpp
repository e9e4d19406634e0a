#include "quillfaren/ui/ask.h"

#include <utility>

#include "kiv/Popup.h"
#include "kiv/widgets/Button.h"
#include "quillfaren/Application.h"
#include "quillfaren/ui/MainWindow.h"

namespace quillfaren::ui {

kiv::DialogWidgets ask(Application& application, const char* icon, std::string question, const char* yes,
                       std::function<void()> act) {
    // It may name the action.
    application.show_status_message({});
    const auto dialog =
        kiv::create_dialog(application.main_window().gui(),
                           {.icon = icon,
                            .message = std::move(question),
                            .button_count = 2,
                            .buttons = {{{.icon = "\U000F073A", .text = "No, keep."}, {.icon = icon, .text = yes}}}});
    dialog.buttons[0]->on_click = [popup = dialog.popup] { popup->close(); };
    dialog.buttons[1]->on_click = [act = std::move(act), popup = dialog.popup] { popup->close_then(act); };
    return dialog;
}

}  // namespace quillfaren::ui
