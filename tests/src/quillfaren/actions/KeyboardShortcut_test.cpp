#include "quillfaren/actions/KeyboardShortcut.h"

#include <SDL3/SDL.h>
#include <gtest/gtest.h>

namespace quillfaren {
namespace {

using Combination = KeyboardShortcut::Combination;

SDL_Event key_down(SDL_Keycode key, SDL_Keymod modifiers = 0, bool repeat = false) {
    SDL_Event event{};
    event.key = {.type = SDL_EVENT_KEY_DOWN,
                 .reserved = 0,
                 .timestamp = 0,
                 .windowID = 0,
                 .which = 0,
                 .scancode = SDL_SCANCODE_Y,
                 .key = key,
                 .mod = modifiers,
                 .raw = 0,
                 .down = true,
                 .repeat = repeat};
    return event;
}

TEST(KeyboardShortcut, matches_keys) {
    const Combination z{.keycode = SDLK_Z};
    const Combination ctrl_z{.modifiers = SDL_KMOD_CTRL, .keycode = SDLK_Z};
    const Combination by_place{.scancode = SDL_SCANCODE_Y, .keycode = SDLK_A};
    const Combination typed{.keycode = SDLK_Z, .text = "z"};
    const Combination other_preset{.preset_mask = 4, .keycode = SDLK_Z};
    const struct {
        const char* name;
        Combination combination;
        SDL_Event event;
        bool expected;
    } cases[] = {
        {"the same key", z, key_down(SDLK_Z), true},
        {"another key", z, key_down(SDLK_X), false},
        {"locks don't count", z, key_down(SDLK_Z, SDL_KMOD_CAPS | SDL_KMOD_NUM), true},
        {"a modifier too many", z, key_down(SDLK_Z, SDL_KMOD_LSHIFT), false},
        {"the right Ctrl key", ctrl_z, key_down(SDLK_Z, SDL_KMOD_RCTRL), true},
        {"a modifier missing", ctrl_z, key_down(SDLK_Z), false},
        {"the place of a key counts more than its letter", by_place, key_down(SDLK_Z), true},
        {"texts answer to no key", typed, key_down(SDLK_Z), false},
        {"another binding preset", other_preset, key_down(SDLK_Z), false},
        {"held down", z, key_down(SDLK_Z, 0, true), false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        KeyboardShortcut shortcut(grid_workspace, "Undo");
        shortcut.add_combination(c.combination);
        EXPECT_EQ(shortcut.matches_key_event(grid_workspace, 2, c.event), c.expected);
        EXPECT_FALSE(shortcut.matches_key_event(develop_workspace, 2, c.event));
    }

    KeyboardShortcut repeating(grid_workspace, "Down", true);
    repeating.add_combination(z);
    EXPECT_TRUE(repeating.matches_key_event(grid_workspace, 2, key_down(SDLK_Z, 0, true)));
}

TEST(KeyboardShortcut, names_its_keys) {
    EXPECT_EQ(KeyboardShortcut::combination_to_string({.modifiers = SDL_KMOD_CTRL | SDL_KMOD_SHIFT, .keycode = SDLK_Z}),
              "Ctrl+\U000F0636 +Z");
    EXPECT_EQ(KeyboardShortcut::combination_to_string({.text = "+"}), "\"+\"");
}

}  // namespace
}  // namespace quillfaren
