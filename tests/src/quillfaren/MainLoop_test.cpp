#include "quillfaren/MainLoop.h"

#include <SDL3/SDL.h>

#include "kiv/widgets/Button.h"
#include "quillfaren/ui/MainWindow.h"
#include "tests/src/quillfaren/ApplicationFixture.h"

namespace quillfaren {
namespace {

using MainLoopTest = ApplicationFixture;

TEST_F(MainLoopTest, a_click_that_is_late_means_what_it_meant) {
    MainLoop loop(*application);
    ASSERT_TRUE(loop.step());
    kiv::Gui& gui = application->main_window().gui();
    int width = 0, height = 0;
    SDL_GetWindowSize(application->main_window().window(), &width, &height);

    SDL_Keymod held_at_click = SDL_KMOD_NONE;
    auto menu = std::make_unique<kiv::Popup>();
    menu->anchor_point = {50, 50};
    menu->add<kiv::Button>("In the middle")->on_click = [&] { held_at_click = SDL_GetModState(); };
    gui.add_popup(std::move(menu));
    const auto push_shift = [](SDL_EventType type, SDL_Keymod held) {
        SDL_Event event{.type = type};
        event.key.key = SDLK_LSHIFT;
        event.key.mod = held;
        SDL_PushEvent(&event);
    };
    push_shift(SDL_EVENT_KEY_DOWN, SDL_KMOD_LSHIFT);
    for (const SDL_EventType type : {SDL_EVENT_MOUSE_BUTTON_DOWN, SDL_EVENT_MOUSE_BUTTON_UP}) {
        SDL_Event event{.type = type};
        event.button.button = SDL_BUTTON_LEFT;
        event.button.down = type == SDL_EVENT_MOUSE_BUTTON_DOWN;
        event.button.x = static_cast<float>(width) / 2;
        event.button.y = static_cast<float>(height) / 2;
        SDL_PushEvent(&event);
    }
    push_shift(SDL_EVENT_KEY_UP, SDL_KMOD_NONE);
    ASSERT_TRUE(loop.step());
    EXPECT_EQ(held_at_click, SDL_KMOD_LSHIFT);
    EXPECT_EQ(SDL_GetModState(), SDL_KMOD_NONE);
    if (!gui.popups().empty()) gui.popups().front()->close();
}

}  // namespace
}  // namespace quillfaren
