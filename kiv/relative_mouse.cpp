#include "kiv/relative_mouse.h"

#include <SDL3/SDL_events.h>
#include <SDL3/SDL_mouse.h>

#include <utility>

namespace kiv {
namespace {

void replace_queued_type(Uint32 type, Uint32 by) {
    std::pair types(type, by);
    const auto replace = [](void* data, SDL_Event* event) {
        const auto& [from, to] = *static_cast<std::pair<Uint32, Uint32>*>(data);
        if (event->type == from) event->type = to;
        return true;
    };
    SDL_FilterEvents(replace, &types);
}

}  // namespace

void set_relative_mouse(SDL_Window* window, bool relative) {
    // The switch throws all motion in the queue away. No event has this type, which only ends the list of them.
    constexpr Uint32 set_aside = SDL_EVENT_LAST;
    replace_queued_type(SDL_EVENT_MOUSE_MOTION, set_aside);
    SDL_SetWindowRelativeMouseMode(window, relative);
    replace_queued_type(set_aside, SDL_EVENT_MOUSE_MOTION);
}

}  // namespace kiv
