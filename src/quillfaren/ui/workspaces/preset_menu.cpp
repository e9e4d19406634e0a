#include "quillfaren/ui/workspaces/preset_menu.h"

#include <fmt/format.h>

#include "kiv/Popup.h"
#include "kiv/widgets/Button.h"
#include "kiv/widgets/PieMenu.h"
#include "kiv/widgets/TextField.h"
#include "kiv/widgets/dialog.h"
#include "quillfaren/Application.h"
#include "quillfaren/EventBus.h"
#include "quillfaren/photo/Presets.h"
#include "quillfaren/ui/MainWindow.h"

namespace quillfaren::ui::workspaces {
namespace {

constexpr const char* keep_icon = "\U000F073A";
constexpr const char* rename_icon = "\U000F1C18";
constexpr const char* delete_icon = "\U000F0A79";

void place_at_mouse(Application& application, kiv::Popup& popup) {
    popup.pivot = {10, 10};
    popup.place_at_mouse();
    application.main_window().set_popup(&popup, &application);
}

void spawn_rename_dialog(Application& application, const std::string& preset) {
    const auto dialog = kiv::create_dialog(
        application.main_window().gui(),
        {.kind = kiv::DialogSpec::Kind::text_field,
         .icon = rename_icon,
         .message = fmt::format("Rename preset '{}' to \U000F060E ... ?", preset),
         .submit_on_return = true,
         .button_count = 2,
         .buttons = {{{.icon = keep_icon, .text = "Cancel"}, {.icon = "\U000F17A5", .text = "Rename"}}}});
    dialog.text_field->set_text(preset);
    dialog.buttons[0]->on_click = [popup = dialog.popup] { popup->close(); };
    dialog.buttons[1]->on_click = [&application, preset, dialog] {
        const auto renamed = application.presets().rename_preset(preset, dialog.text_field->text());
        if (!renamed) {
            dialog.text_field->shake(1);
            application.report_error(renamed.error(), {.icon_glyph = rename_icon});
            return;
        }
        dialog.popup->close_then([&application] { application.event_bus().e_presets_changed(); });
    };
    place_at_mouse(application, *dialog.popup);
}

void spawn_delete_dialog(Application& application, const std::string& preset) {
    const auto dialog = kiv::create_dialog(
        application.main_window().gui(),
        {.icon = "\U000F0BA5",
         .message = fmt::format("Delete preset '{}'?\nAre you sure?", preset),
         .button_count = 2,
         .buttons = {{{.icon = keep_icon, .text = "No, keep."}, {.icon = delete_icon, .text = "Yes, delete!"}}}});
    dialog.buttons[0]->on_click = [popup = dialog.popup] { popup->close(); };
    dialog.buttons[1]->on_click = [&application, preset, popup = dialog.popup] {
        if (const auto deleted = application.presets().delete_preset(preset); !deleted) {
            application.report_error(deleted.error(), {});
            return;
        }
        popup->close_then([&application] { application.event_bus().e_presets_changed(); });
    };
    place_at_mouse(application, *dialog.popup);
}

}  // namespace

void spawn_preset_menu(Application& application, const std::string& preset) {
    auto popup = std::make_unique<kiv::Popup>();
    popup->flags.background = popup->flags.border = popup->flags.shadow = false;
    popup->flags.depth = 0;
    popup->only_children_hit = true;
    auto* const menu = popup->add<kiv::PieMenu>(2, 30.0F, 110.0F);
    const auto set_item = [&](int index, const char* label, const char* icon,
                              void (*act)(Application&, const std::string&)) {
        menu->set_item(index,
                       {.label = label, .icon = icon, .on_select = [&application, preset, act, opened = popup.get()] {
                            opened->close_then([&application, preset, act] { act(application, preset); });
                        }});
    };
    set_item(0, "Delete", delete_icon, spawn_delete_dialog);
    set_item(1, "Rename", rename_icon, spawn_rename_dialog);

    MainWindow& window = application.main_window();
    window.set_popup(popup.get(), &application);
    window.gui().add_popup(std::move(popup))->place_at_mouse();
}

}  // namespace quillfaren::ui::workspaces
