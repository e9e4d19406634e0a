#pragma once

#include "kiv/geometry.h"

struct SDL_Window;

namespace kiv {

// Main thread only.

/// Hides the mouse pointer and holds it in the window, so that only its motion counts; or shows it again. What the hand
/// did while the program was busy stays in the queue of events, in its order.
void set_relative_mouse(SDL_Window* window, bool relative);

bool is_mouse_relative(SDL_Window* window);

/// Moves the pointer to a place in the window, unless the user is at work in another one by now. The leap counts as no
/// motion.
void put_mouse(SDL_Window* window, Vector2f place);

}  // namespace kiv
