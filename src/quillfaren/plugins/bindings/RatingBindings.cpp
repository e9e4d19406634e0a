#include "quillfaren/plugins/bindings/RatingBindings.h"

#include <SDL3/SDL_keycode.h>
#include <SDL3/SDL_scancode.h>

#include <array>

#include "quillfaren/Application.h"
#include "quillfaren/EventBus.h"
#include "quillfaren/actions/KeyboardShortcut.h"
#include "quillfaren/actions/edit_actions.h"
#include "quillfaren/photo/Edit.h"

namespace quillfaren::plugins::bindings {
namespace {

constexpr int workspaces = grid_workspace | develop_workspace;

void rate(Application& application, int stars) {
    change_edits(application, [stars](Application& app, const std::shared_ptr<quillfaren::photo::Edit>& edit) {
        edit->rejected = false;
        edit->rating = static_cast<std::int8_t>(stars);
        app.event_bus().e_edit_metadata_changed(edit);
        app.event_bus().e_edit_commit(edit);
    });
}

void toggle_rejected(Application& application) {
    change_edits(application, [](Application& app, const std::shared_ptr<quillfaren::photo::Edit>& edit) {
        edit->rejected = !edit->rejected;
        app.event_bus().e_edit_metadata_changed(edit);
    });
}

}  // namespace

RatingBindings::RatingBindings(Application& owner) : Plugin(owner, "RatingBindings") {
    event_mask = keyboard_input;

    // By their places, because some layouts need Shift for digits.
    constexpr std::array<std::uint32_t, 6> digits{SDL_SCANCODE_0, SDL_SCANCODE_1, SDL_SCANCODE_2,
                                                  SDL_SCANCODE_3, SDL_SCANCODE_4, SDL_SCANCODE_5};
    for (std::size_t stars = 0; stars < digits.size(); ++stars) {
        auto& shortcut = *shortcuts.emplace_back(
            std::make_shared<KeyboardShortcut>(workspaces, "set rating to " + std::to_string(stars)));
        shortcut.add_combination({.scancode = digits[stars]});
        if (stars == 0) shortcut.add_combination({.scancode = SDL_SCANCODE_GRAVE});
        shortcut.action = [stars](Application& app) { rate(app, static_cast<int>(stars)); };
    }
    auto& reject = *shortcuts.emplace_back(std::make_shared<KeyboardShortcut>(workspaces, "toggle rejected"));
    reject.add_combination({.keycode = SDLK_X}).action = toggle_rejected;
}

}  // namespace quillfaren::plugins::bindings
