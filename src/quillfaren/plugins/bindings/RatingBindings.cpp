#include "quillfaren/plugins/bindings/RatingBindings.h"

#include <SDL3/SDL_events.h>
#include <SDL3/SDL_keycode.h>
#include <SDL3/SDL_scancode.h>
#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "kiv/Popup.h"
#include "kiv/widgets/Button.h"
#include "quillfaren/Application.h"
#include "quillfaren/EventBus.h"
#include "quillfaren/actions/KeyboardShortcut.h"
#include "quillfaren/actions/edit_actions.h"
#include "quillfaren/photo/Edit.h"
#include "quillfaren/ui/ask.h"

namespace quillfaren::plugins::bindings {
namespace {

using EditRef = std::shared_ptr<quillfaren::photo::Edit>;

constexpr int workspaces = grid_workspace | develop_workspace;

void give_stars(Application& application, const std::vector<EditRef>& edits, int stars) {
    for (const EditRef& edit : edits) {
        edit->rejected = false;
        edit->rating = static_cast<std::int8_t>(stars);
        application.event_bus().e_edit_metadata_changed(edit);
        application.event_bus().e_edit_commit(edit);
    }
    tell_change_count(application, edits.size());
}

/// Whoever walks through the photos may have forgotten that they are all selected, and would lose hours of culling.
void rate(Application& application, int stars, const KeyboardShortcut& key) {
    constexpr int many = 10;
    auto edits = edits_to_change(application);
    const auto lost =
        std::ranges::count_if(edits, [&](const EditRef& edit) { return edit->rejected || edit->rating > stars; });
    if (lost < many) return give_stars(application, edits, stars);
    const auto question =
        fmt::format("{} photos are selected.\n{} of them lose a higher rating or their rejection.", edits.size(), lost);
    const auto yes =
        stars == 0 ? std::string("Remove the stars") : fmt::format("{} star{} for all", stars, stars == 1 ? "" : "s");
    const auto dialog =
        quillfaren::ui::ask(application, "\U000F04CE", question, yes.c_str(),
                            [&application, edits = std::move(edits), stars] { give_stars(application, edits, stars); });
    // A click on the next photo is no answer.
    dialog.popup->close_on_outside = false;
    dialog.popup->listeners.emplace_back([&key, button = dialog.buttons[1]](const kiv::Event& event) {
        const bool insists = event.sdl && event.sdl->type == SDL_EVENT_KEY_DOWN &&
                             key.matches_key_event(workspaces, KeyboardShortcut::all_presets, *event.sdl);
        if (insists) button->click();
        return insists;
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
        shortcut.action = [stars, &shortcut](Application& app) { rate(app, static_cast<int>(stars), shortcut); };
    }
    auto& reject = *shortcuts.emplace_back(std::make_shared<KeyboardShortcut>(workspaces, "toggle rejected"));
    reject.add_combination({.keycode = SDLK_X}).action = toggle_rejected;
}

}  // namespace quillfaren::plugins::bindings
