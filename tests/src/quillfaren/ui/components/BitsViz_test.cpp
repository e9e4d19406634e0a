#include "quillfaren/ui/components/BitsViz.h"

#include <gmock/gmock.h>

#include "tests/kiv/TestInterface.h"

namespace quillfaren::ui::components {
namespace {

TEST(BitsViz, shows_set_bits_as_large_cells) {
    kiv::TestInterface interface;
    auto* const view = interface.place<BitsViz>({{100, 50}, {180, 80}});
    const std::uint32_t colors[] = {0xFF0000FF, 0xFF00FF00, 0xFFFF0000, 0xFFFFFFFF};
    view->colors = colors;
    view->num_bits = 4;
    view->bits = 0b1001;
    interface.context.reset_command_lists();
    view->draw(interface.context);
    EXPECT_EQ(interface.context.shapes().describe(),
              "path\nrect 101 51 8 8\nfill 0xff0000ff\n"
              "path\nrect 103 63 4 4\nfill 0xff2d472d\n"
              "path\nrect 103 73 4 4\nfill 0xff472d2d\n"
              "path\nrect 111 51 8 8\nfill 0xffffffff\n");
}

}  // namespace
}  // namespace quillfaren::ui::components
