#include "quillfaren/plugins/bindings/RatingBindings.h"

#include <SDL3/SDL_keycode.h>
#include <SDL3/SDL_scancode.h>
#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <iterator>
#include <memory>
#include <string>
#include <vector>

#include "quillfaren/Application.h"
#include "quillfaren/EventBus.h"
#include "quillfaren/actions/KeyboardShortcut.h"
#include "quillfaren/actions/edit_actions.h"
#include "quillfaren/photo/Edit.h"
#include "quillfaren/photo/EditSequence.h"

namespace quillfaren::plugins::bindings {
namespace {

using EditRef = std::shared_ptr<quillfaren::photo::Edit>;

constexpr int workspaces = grid_workspace | develop_workspace;

/// How many lose stars or a rejection that no single stroke brings back.
std::size_t count_lost_ratings(Application& application, const std::vector<EditRef>& edits, int stars) {
    const auto& sequence = application.sequence();
    if (!sequence || edits.empty()) return 0;
    const auto is_lowered = [=](const EditRef& edit) { return edit->rejected || edit->rating > stars; };
    const auto& first = edits.front();
    const bool are_alike = std::ranges::all_of(
        edits, [&](const EditRef& edit) { return edit->rating == first->rating && edit->rejected == first->rejected; });
    const bool are_some = edits.size() < sequence->edits.size();
    // What the whole folder has comes back at one stroke. A part of it joins those that have the new stars already.
    if (are_alike && !(are_some && is_lowered(first))) return 0;
    const auto passes_filter = [&](const EditRef& edit) { return sequence->is_visible(*edit); };
    const bool are_all = std::ranges::count_if(sequence->visible_edits, passes_filter) == std::ssize(edits);
    // Whoever raises a burst knows it, while "select all" is easily forgotten.
    return static_cast<std::size_t>(std::ranges::count_if(edits, [&](const EditRef& edit) {
        return is_lowered(edit) || (are_all && edit->rating > 0 && edit->rating < stars);
    }));
}

void rate(Application& application, int stars) {
    const auto edits = edits_to_change(application);
    const auto give_stars = [&application, stars](const auto& rated) {
        for (const auto& edit : rated) {
            edit->rejected = false;
            edit->rating = static_cast<std::int8_t>(stars);
            application.event_bus().e_edit_metadata_changed(edit);
        }
        tell_change_count(application, rated.size());
    };
    const auto what = fmt::format("rating or rejection and get {} star{}", stars, stars == 1 ? "" : "s");
    replace_own(application, edits, count_lost_ratings(application, edits, stars), what, give_stars);
}

void toggle_rejected(Application& application) {
    change_edits(application, [](Application& app, const EditRef& edit) {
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
