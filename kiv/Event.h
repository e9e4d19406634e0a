#pragma once

#include "kiv/geometry.h"

union SDL_Event;

namespace kiv {

/// What a component receives.
struct Event {
    /// The event being delivered, its mouse positions in logical units. Null for the two hover events below.
    const SDL_Event* sdl = nullptr;
    /// The mouse in the receiver's own coordinates.
    Vector2f position{};
    /// The mouse in the window.
    Vector2f mouse{};
    /// The mouse came over the receiver or one of its descendants.
    bool mouse_enter = false;
    /// The mouse left the receiver and all its descendants.
    bool mouse_leave = false;
};

}  // namespace kiv
