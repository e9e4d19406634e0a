#include "kiv/Popup.h"
#include "kiv/gallery/pages.h"
#include "kiv/text/icons.h"
#include "kiv/widgets/Button.h"
#include "kiv/widgets/Label.h"
#include "kiv/widgets/TextField.h"
#include "kiv/widgets/dialog.h"

namespace kiv::gallery {

namespace {

Container* add_box(Container& parent, const char* text) {
    auto* const box = parent.add<Container>();
    box->add<Label>(text);
    box->layout_strategy =
        make_grid_layout({.padding = {10, 10, 10, 10}, .spacing = {6, 6}, .flexible_x = true, .flexible_y = true});
    return box;
}

void add_looks(Container& page) {
    Container* const section = add_section(page, "Containers");
    add_box(*section, "Background")->flags.background = true;
    Container* const alternative = add_box(*section, "Alternative background");
    alternative->flags.background = alternative->flags.alt_background = true;
    for (int depth = -2; depth < 2; ++depth) {
        Container* const box = add_box(*section, depth < 0 ? "Darker" : "Brighter");
        box->flags.depth = depth;
        box->flags.background = true;
        box->flags.rounding = depth + 2;
    }
    Container* const shadow = add_box(*section, "Shadow, border and rounding");
    shadow->flags.background = shadow->flags.border = shadow->flags.shadow = true;
    shadow->flags.rounding = 3;
    Container* const see_through = add_box(*section, "See-through, two corners round");
    see_through->flags.background_alpha = true;
    see_through->flags.depth = 1;
    see_through->flags.rounding = 3;
    see_through->flags.corners = {.top_left = true, .top_right = false, .bottom_right = true, .bottom_left = false};
}

void open_menu(Gui& gui, Component* anchor) {
    auto menu = std::make_unique<Popup>(anchor);
    Popup* const popup = menu.get();
    for (const char* text : {"Rate", "Reject", "Next menu"}) {
        auto* const item = menu->add<Button>(text);
        item->on_click = [popup] { popup->close(); };
    }
    auto* const next = static_cast<Button*>(menu->children.back().get());
    next->on_click = [&gui, next] { open_menu(gui, next); };
    menu->layout_strategy =
        make_grid_layout({.rows = 3, .padding = {10, 10, 10, 10}, .spacing = {6, 6}, .flexible_x = true});
    gui.add_popup(std::move(menu));
}

void ask(Gui& gui) {
    const DialogWidgets dialog =
        create_dialog(gui, {.kind = DialogSpec::Kind::text_field,
                            .icon = "\U000F0026",
                            .message = "The preset exists already. Save it under another name?",
                            .hint = "Name",
                            .submit_on_return = true,
                            .button_count = 2,
                            .buttons = {{{"\U000F0156", "Cancel"}, {"\U000F012C", "Save"}}}});
    for (Button* const button : {dialog.buttons[0], dialog.buttons[1]}) {
        button->on_click = [popup = dialog.popup] { popup->close(); };
    }
}

void report(Gui& gui) {
    const DialogWidgets dialog = create_dialog(
        gui,
        {.icon = "\U000F0026",
         .message =
             "An error occurred!\n\nMessage: The photo could not be exported.\nBecause: there is no room left on the "
             "disk that holds the folder /media/photographer/archive/2026/harbour/export; free some and try "
             "again.",
         .button_count = 1,
         .buttons = {{{"\U000F0056", "Ok"}}}});
    dialog.buttons[0]->on_click = [popup = dialog.popup] { popup->close(); };
}

void add_actions(Container& page, Gui& gui) {
    Container* const section = add_section(page, "Popups and animations");
    auto* const menu = section->add<Button>("Menu");
    menu->on_click = [&gui, menu] { open_menu(gui, menu); };
    section->add<Button>("Question")->on_click = [&gui] { ask(gui); };
    section->add<Button>("Error message")->on_click = [&gui] { report(gui); };
    auto* const shaken = section->add<Button>("Shake");
    shaken->on_click = [shaken] { shaken->shake(2); };
    auto* const flashed = section->add<Button>("Flash");
    flashed->on_click = [flashed] { flashed->flash(3); };
    auto* const outlines = section->add<Button>("Show outlines");
    outlines->kind = Button::Kind::toggle;
    outlines->on_click = [&gui, outlines] { gui.settings.debug_draw = outlines->selected ? 2 : 0; };
}

}  // namespace

std::unique_ptr<Container> containers_page(Gui& gui) {
    auto page = make_page();
    add_looks(*page);
    add_actions(*page, gui);
    finish_page(*page);
    return page;
}

}  // namespace kiv::gallery
