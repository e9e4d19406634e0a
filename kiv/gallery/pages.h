#pragma once

#include <memory>
#include <span>

#include "kiv/Container.h"
#include "kiv/Gui.h"
#include "kiv/layout/GridLayout.h"

/// The pages of the gallery. A new page is a function in a file of its own and a line in pages().
namespace kiv::gallery {

struct Page {
    const char* name;
    std::unique_ptr<Container> (*create)(Gui& gui);
};

std::span<const Page> pages();

std::unique_ptr<Container> buttons_page(Gui& gui);
std::unique_ptr<Container> text_page(Gui& gui);
std::unique_ptr<Container> containers_page(Gui& gui);
std::unique_ptr<Container> sliders_page(Gui& gui);
std::unique_ptr<Container> panes_page(Gui& gui);
std::unique_ptr<Container> curves_page(Gui& gui);
std::unique_ptr<Container> files_page(Gui& gui);

/// A page whose sections lie side by side.
std::unique_ptr<Container> make_page();
/// A titled column on the page.
Container* add_section(Container& page, const char* title);
/// Call it when all sections are filled.
void finish_page(Container& page);

/// Lays a container's children out in a row or a column.
void arrange_in_row(Container& container, float gap = 6);
void arrange_in_column(Container& container, float gap = 10);

}  // namespace kiv::gallery
