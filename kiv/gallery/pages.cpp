#include "kiv/gallery/pages.h"

#include <array>

#include "kiv/widgets/Fill.h"
#include "kiv/widgets/Label.h"

namespace kiv::gallery {

std::span<const Page> pages() {
    static constexpr std::array all{
        Page{"Buttons", buttons_page}, Page{"Text", text_page},   Page{"Containers", containers_page},
        Page{"Sliders", sliders_page}, Page{"Panes", panes_page}, Page{"Curves", curves_page},
        Page{"Files", files_page},
    };
    return all;
}

std::unique_ptr<Container> make_page() {
    auto page = std::make_unique<Container>();
    page->flags.background = true;
    return page;
}

Container* add_section(Container& page, const char* title) {
    auto* const section = page.add<Container>();
    auto* const label = section->add<Label>(title);
    label->flags.text_size = 3;
    label->opacity = 0.5F;
    return section;
}

void finish_page(Container& page) {
    for (const ComponentPtr& section : page.children) {
        auto& column = static_cast<Container&>(*section);
        column.add<Fill>();
        arrange_in_column(column);
        static_cast<GridLayout&>(*column.layout_strategy)
            .set_row_weight(static_cast<int>(column.children.size()) - 1, 1);
    }
    page.layout_strategy = make_grid_layout({.cols = static_cast<int>(page.children.size()),
                                             .padding = {20, 20, 20, 20},
                                             .spacing = {30, 0},
                                             .flexible_x = true,
                                             .flexible_y = true});
}

void arrange_in_row(Container& container, float gap) {
    container.layout_strategy = make_grid_layout({.cols = static_cast<int>(container.children.size()),
                                                  .spacing = {gap, 0},
                                                  .flexible_x = true,
                                                  .flexible_y = true});
}

void arrange_in_column(Container& container, float gap) {
    const std::size_t rows = container.children.size();
    container.layout_strategy = make_grid_layout({.rows = static_cast<int>(rows),
                                                  .spacing = {0, gap},
                                                  .flexible_x = true,
                                                  .flexible_y = true,
                                                  .row_weights = std::vector<float>(rows, 0.0F)});
}

}  // namespace kiv::gallery
