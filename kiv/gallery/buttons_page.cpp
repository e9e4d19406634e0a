#include "kiv/gallery/pages.h"
#include "kiv/widgets/Button.h"
#include "kiv/widgets/Checkbox.h"
#include "kiv/widgets/TextField.h"

namespace kiv::gallery {

namespace {

constexpr const char* export_glyph = "\U000F0207";
constexpr const char* eye_glyph = "\U000F0208";

void add_push_buttons(Container& page) {
    Container* const section = add_section(page, "Buttons");
    section->add<Button>("Push button");
    section->add<Button>(export_glyph, "With an icon");
    section->add<Button>(icon_text("star-f"), "Named icon");
    section->add<Button>(eye_glyph, "");
    section->add<Button>("Pill")->kind = Button::Kind::pill;
    section->add<Button>("Pressed")->flags.pressed = true;
    section->add<Button>("Highlighted")->flags.highlighted = true;
    section->add<Button>("Error")->flags.error = true;
    section->add<Button>("Tinted")->tint = 0xFF0000FF;
    section->add<Button>("Long text in two lines,\nas in narrow panels");
}

void add_toggles(Container& page) {
    Container* const section = add_section(page, "Toggles");
    section->add<Button>("Off")->kind = Button::Kind::toggle;
    auto* const on = section->add<Button>("On");
    on->kind = Button::Kind::toggle;
    on->selected = true;

    auto* const row = section->add<Container>();
    const auto group = std::make_shared<ButtonGroup>();
    for (const char* text : {"One", "of", "four", "only"}) group->add(row->add<Button>(text));
    group->select(1);
    row->children.front()->flags.corners = Corners::left();
    row->children[1]->flags.corners = row->children[2]->flags.corners = Corners::none();
    row->children.back()->flags.corners = Corners::right();
    arrange_in_row(*row, 1);

    section->add<Checkbox>("Unchecked");
    section->add<Checkbox>("Checked", true);
    section->add<Checkbox>("Highlighted", true)->flags.highlighted = true;
    section->add<Checkbox>("Error")->flags.error = true;
}

void add_text_fields(Container& page) {
    Container* const section = add_section(page, "Text fields");
    section->add<TextField>("Photos of the harbour");
    section->add<TextField>()->hint = "Name of the preset";
    auto* const completed = section->add<TextField>("exp");
    completed->hint = "ort";
    completed->hint_after_text = true;
    section->add<TextField>("Fixed width 0123")->flags.monospace = true;
    auto* const number = section->add<TextField>();
    number->set_integer_range(1, 100);
    number->set_integer(80);
    auto* const last = section->add<TextField>();
    last->set_integer_range(1, 100);
    last->set_integer(100);
    section->add<TextField>("Highlighted")->flags.highlighted = true;
    section->add<TextField>("/no/such/folder")->flags.error = true;
    section->add<TextField>("/home/photographer/Pictures/2026/A very long path that does not fit")->max_size.x = 220;
}

}  // namespace

std::unique_ptr<Container> buttons_page(Gui& /*gui*/) {
    auto page = make_page();
    add_push_buttons(*page);
    add_toggles(*page);
    add_text_fields(*page);
    finish_page(*page);
    return page;
}

}  // namespace kiv::gallery
