#include "kiv/Popup.h"
#include "kiv/gallery/pages.h"
#include "kiv/widgets/Button.h"
#include "kiv/widgets/Checkbox.h"
#include "kiv/widgets/Label.h"
#include "kiv/widgets/PieMenu.h"
#include "kiv/widgets/PopoverSplitPane.h"
#include "kiv/widgets/Scroller.h"
#include "kiv/widgets/Slider.h"

namespace kiv::gallery {

namespace {

void open_pie_menu(Gui& gui, int count, bool has_middle) {
    auto popup = std::make_unique<Popup>();
    popup->flags = {};
    popup->only_children_hit = true;
    Popup* const opened = gui.add_popup(std::move(popup));
    auto* const menu = opened->add<PieMenu>(count);
    const auto close = [opened] { opened->close(); };
    const std::array<PieMenuItemSpec, 7> specs{{{"Rotate\nLeft", "\U000F0465", close},
                                                {"Rotate\nRight", "\U000F0467", close},
                                                {"Reset All", "\U000F006A", close},
                                                {"Guides", icon_text("filter"), {}, true, true},
                                                {"Learn\nAutoEdit", "\U000F09D1", close},
                                                {"Reveal...", "\U000F03CC", close},
                                                {"Export...", "\U000F0207", close}}};
    for (int i = 0; i < count; ++i) menu->set_item(i, specs[static_cast<std::size_t>(i) % specs.size()]);
    if (has_middle) menu->add_item({"Copy!", "\U000F018F", close})->tinted = true;
    opened->place_at_mouse();
}

std::unique_ptr<Scroller> make_list(const char* word, int count) {
    auto scroller = std::make_unique<Scroller>(ScrollMode::none, ScrollMode::natural);
    auto* const list = scroller->add<Container>();
    for (int i = 1; i <= count; ++i) {
        if (i % 3 == 0) {
            auto* const slider = list->add<Slider>();
            slider->max = 10;
            slider->value = static_cast<float>(i % 10);
        } else {
            list->add<Checkbox>(std::string(word) + " " + std::to_string(i), i % 4 == 0);
        }
    }
    list->layout_strategy =
        make_grid_layout({.rows = count, .padding = {10, 10, 10, 10}, .spacing = {0, 8}, .flexible_x = true});
    return scroller;
}

std::unique_ptr<Container> make_center(Gui& gui) {
    auto center = std::make_unique<Container>();
    center->flags.depth = -1;
    center->add<Button>("Menu of 4")->on_click = [&gui] { open_pie_menu(gui, 4, false); };
    center->add<Button>("Menu of 7")->on_click = [&gui] { open_pie_menu(gui, 7, false); };
    center->add<Button>("Menu with a middle")->on_click = [&gui] { open_pie_menu(gui, 4, true); };
    auto* const text = center->add<Label>("Drag the lines, click the arrows at the edges.");
    text->wrap = true;
    center->layout_strategy = make_grid_layout({.rows = 4,
                                                .padding = {20, 20, 20, 20},
                                                .spacing = {0, 10},
                                                .flexible_x = true,
                                                .flexible_y = true,
                                                .row_weights = {0, 0, 0, 1}});
    return center;
}

}  // namespace

std::unique_ptr<Container> panes_page(Gui& gui) {
    auto page = make_page();
    auto* const outer = page->add<PopoverSplitPane>();
    outer->set_first(make_list("Folder", 60));
    auto* const inner = outer->set_second(std::make_unique<PopoverSplitPane>());
    inner->set_side_panel(PopoverSplitPane::Pane::second);
    inner->set_second(make_list("Preset", 8));
    auto* const stacked = inner->set_first(std::make_unique<PopoverSplitPane>(PopoverSplitPane::Orientation::stacked));
    stacked->set_side_panel(PopoverSplitPane::Pane::second);
    stacked->set_first(make_center(gui));
    stacked->set_second(make_list("Message", 30));
    return page;
}

}  // namespace kiv::gallery
