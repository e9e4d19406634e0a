#pragma once

#include <chrono>
#include <string>

namespace quillfaren {

/// Waits for a window whose title begins like this and asks it to close, as its close button does. Returns false when
/// no such window appears in time.
bool close_window(const std::string& title_beginning, std::chrono::seconds timeout);

}  // namespace quillfaren
