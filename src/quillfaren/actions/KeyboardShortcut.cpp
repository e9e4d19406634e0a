#include "quillfaren/actions/KeyboardShortcut.h"

#include <SDL3/SDL_events.h>
#include <SDL3/SDL_keyboard.h>
#include <spdlog/spdlog.h>

#include <algorithm>
#include <array>

#include "quillfaren/actions/Command.h"
#include "vantrel/common/assertion.h"

namespace quillfaren {
namespace {

/// Keys that every common layout types without modifiers.
bool is_portable(std::uint32_t keycode) {
    constexpr std::array keys{0u,           SDLK_BACKSPACE, SDLK_TAB,    SDLK_RETURN, SDLK_ESCAPE,   SDLK_SPACE,
                              SDLK_RETURN2, SDLK_HOME,      SDLK_PAGEUP, SDLK_END,    SDLK_PAGEDOWN, SDLK_RIGHT,
                              SDLK_LEFT,    SDLK_DOWN,      SDLK_UP};
    return (keycode >= SDLK_A && keycode <= SDLK_Z) || std::ranges::find(keys, keycode) != keys.end();
}

}  // namespace

bool has_modifiers(const SDL_Event& key_event) { return !KeyboardShortcut::same_modifiers(key_event.key.mod, 0); }

KeyboardShortcut::KeyboardShortcut(int mask, std::string text, bool repeats)
    : workspace_mask(mask), label(std::move(text)), repeats_(repeats) {}

KeyboardShortcut& KeyboardShortcut::add_combination(Combination combination) {
    VANTREL_ASSERT(combinations_.size() < max_combinations, "A shortcut has at most eight key combinations.");
    warn_if_not_portable(combination);
    combinations_.push_back(std::move(combination));
    return *this;
}

bool KeyboardShortcut::matches_key_event(int workspace_type, std::uint32_t preset, const SDL_Event& event) const {
    const auto& key = event.key;
    if ((key.repeat && !repeats_) || (workspace_mask & workspace_type) == 0) return false;
    return std::ranges::any_of(combinations_, [&](const Combination& combination) {
        const bool same_key = combination.scancode != no_scancode
                                  ? combination.scancode == static_cast<std::uint32_t>(key.scancode)
                                  : combination.keycode == key.key;
        return (combination.preset_mask & preset) != 0 && combination.text.empty() && same_key &&
               same_modifiers(combination.modifiers, key.mod);
    });
}

bool KeyboardShortcut::Combination::matches_text_input(std::uint32_t preset, const SDL_Event& event) const {
    return (preset_mask & preset) != 0 && !text.empty() && text == event.text.text;
}

std::unique_ptr<Command> KeyboardShortcut::create_simple_command() const {
    std::string command_name = label;
    std::ranges::replace(command_name, ' ', '_');
    auto command =
        std::make_unique<FunctionCommand>(workspace_mask, std::vector{std::move(command_name)}, always_ok(action));
    command->harmless = harmless;
    return command;
}

std::string KeyboardShortcut::combination_to_string(const Combination& combination) {
    const auto modifiers = static_cast<SDL_Keymod>(combination.modifiers);
    std::string text;
    if (modifiers & SDL_KMOD_CTRL) text += "Ctrl+";
    if (modifiers & SDL_KMOD_SHIFT) text += "\U000F0636 +";
    if (modifiers & SDL_KMOD_ALT) text += "Alt+";
    if (modifiers & SDL_KMOD_GUI) text += "Meta+";
    text +=
        SDL_GetKeyName(combination.scancode == no_scancode
                           ? combination.keycode
                           : SDL_GetKeyFromScancode(static_cast<SDL_Scancode>(combination.scancode), modifiers, false));
    if (!combination.text.empty()) text += '"' + combination.text + '"';
    return text;
}

bool KeyboardShortcut::same_modifiers(std::uint32_t a, std::uint32_t b) {
    return std::ranges::all_of(std::array{SDL_KMOD_SHIFT, SDL_KMOD_CTRL, SDL_KMOD_ALT, SDL_KMOD_GUI},
                               [&](auto group) { return ((a & group) != 0) == ((b & group) != 0); });
}

void KeyboardShortcut::warn_if_not_portable(const Combination& combination) {
    if ((combination.modifiers & (SDL_KMOD_SHIFT | SDL_KMOD_CTRL)) != 0 && !is_portable(combination.keycode)) {
        spdlog::error("Non-portable keyboard shortcut defined: {}", combination_to_string(combination));
    }
}

}  // namespace quillfaren
