#pragma once

struct SDL_Window;

namespace kiv {

/// Hides the mouse pointer and holds it in place, so that only its motion counts; or shows it again. What the hand did
/// while the program was busy stays in the queue of events, in its order. Main thread only.
void set_relative_mouse(SDL_Window* window, bool relative);

}  // namespace kiv
