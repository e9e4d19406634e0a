#pragma once

#include <string>

namespace quillfaren {

/// Reports every broken invariant of the program from now on: in the log with a stack trace, and in a message box. The
/// check that failed ends the program afterwards.
void install_assertion_reporter();

/// Shows a message box with one button and waits for the user; any thread, also without a window. The environment
/// variable QF_NO_MESSAGE_BOX leaves it out, for runs without a person.
void show_fatal_message(const std::string& text);

}  // namespace quillfaren
