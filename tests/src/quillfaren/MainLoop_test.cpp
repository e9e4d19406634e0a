#include "quillfaren/MainLoop.h"

#include <SDL3/SDL.h>

#include "kiv/widgets/Button.h"
#include "quillfaren/ui/MainWindow.h"
#include "tests/src/quillfaren/ApplicationFixture.h"

namespace quillfaren {
namespace {

using MainLoopTest = ApplicationFixture;

TEST_F(MainLoopTest, a_click_reaches_a_menu_that_no_frame_has_shown_yet) {
    MainLoop loop(*application);
    ASSERT_TRUE(loop.step());
    kiv::Gui& gui = application->main_window().gui();
    int width = 0, height = 0;
    SDL_GetWindowSize(application->main_window().window(), &width, &height);

    bool clicked = false;
    auto menu = std::make_unique<kiv::Popup>();
    menu->anchor_point = {50, 50};
    menu->add<kiv::Button>("In the middle")->on_click = [&clicked] { clicked = true; };
    gui.add_popup(std::move(menu));
    for (const SDL_EventType type : {SDL_EVENT_MOUSE_BUTTON_DOWN, SDL_EVENT_MOUSE_BUTTON_UP}) {
        SDL_Event event{.type = type};
        event.button.button = SDL_BUTTON_LEFT;
        event.button.down = type == SDL_EVENT_MOUSE_BUTTON_DOWN;
        event.button.x = static_cast<float>(width) / 2;
        event.button.y = static_cast<float>(height) / 2;
        SDL_PushEvent(&event);
    }
    ASSERT_TRUE(loop.step());
    EXPECT_TRUE(clicked);
    if (!gui.popups().empty()) gui.popups().front()->close();
}

}  // namespace
}  // namespace quillfaren
