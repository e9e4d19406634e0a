#pragma once

#include "kiv/geometry.h"

struct SDL_Window;

namespace kiv {

// Main thread only.

/// Hides the mouse pointer and keeps it in the window, so that only its motion counts; or shows it again. SDL would
/// drop the motion events that wait in its queue; this function keeps them.
void set_relative_mouse(SDL_Window* window, bool relative);

bool is_mouse_relative(SDL_Window* window);

/// Moves the pointer to a place in the window, unless another window has the input focus by now. The event of this jump
/// reports a relative motion of 0.
void put_mouse(SDL_Window* window, Vector2f place);

}  // namespace kiv
