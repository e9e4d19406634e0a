#pragma once

namespace kiv {
class Gui;
class Popup;
}  // namespace kiv

namespace vantrel {
struct Error;
}

namespace quillfaren::ui {

/// Asks whether to quit although the user's work or choices can't be saved. Its answers close it, or ask the program to
/// quit once more: to do so while the question is open means yes.
kiv::Popup* ask_to_quit_unsaved(kiv::Gui& gui, const vantrel::Error& failure);

}  // namespace quillfaren::ui
