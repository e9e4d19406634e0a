#include "kiv/gallery/pages.h"
#include "kiv/text/icons.h"
#include "kiv/widgets/Label.h"

namespace kiv::gallery {

namespace {

void add_sizes(Container& page) {
    Container* const section = add_section(page, "Sizes");
    for (int size = 0; size < 6; ++size) {
        section->add<Label>("Grüße, Ærø")->flags.text_size = size;
    }
    section->add<Label>("Fixed width: 0O 1lI")->flags.monospace = true;
    section->add<Label>("Something is wrong")->flags.error = true;
    section->add<Label>("Half as strong")->opacity = 0.5F;
}

void add_paragraphs(Container& page) {
    Container* const section = add_section(page, "Paragraphs");
    const std::string text = "Hold " + icon_text("key-up(Ctrl)") + " and drag " + icon_text("move hor") +
                             " to change the exposure in small steps. A double click " + icon_text("lclick") +
                             " takes the change back.";
    using enum vg::HorizontalAlign;
    for (const auto horizontal : {Left, Center, Right}) {
        auto* const label = section->add<Label>(text);
        label->wrap = true;
        label->alignment.horizontal = horizontal;
    }
    auto* const justified = section->add<Label>(text);
    justified->wrap = true;
    justified->justify = true;
}

void add_icons(Container& page) {
    Container* const section = add_section(page, "Inline icons");
    for (const char* name :
         {"lclick", "rclick", "scroll", "mouse", "move", "move hor", "move ver", "flip", "rotate horizon", "star",
          "star-f", "filter", "filter-slashed", "key-up(A)", "key-down(A)", "key-up(Ctrl)", "key-down(Shift)"}) {
        section->add<Label>(icon_text(name) + " " + name);
    }
    auto* const large = section->add<Label>(icon_text("lclick") + icon_text("move") + icon_text("star-f") +
                                            icon_text("filter") + icon_text("key-up(A)"));
    large->flags.text_size = 5;
}

}  // namespace

std::unique_ptr<Container> text_page(Gui& /*gui*/) {
    auto page = make_page();
    add_sizes(*page);
    add_paragraphs(*page);
    add_icons(*page);
    finish_page(*page);
    return page;
}

}  // namespace kiv::gallery
