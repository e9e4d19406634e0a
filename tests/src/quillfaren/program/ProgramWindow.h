#pragma once

#include <initializer_list>

struct _XDisplay;

namespace quillfaren {

/// The window of a program that runs in another process, as its user and the window manager see it.
class ProgramWindow {
public:
    /// Waits for the window whose title begins so, on the usual display unless one is named. When none comes the test
    /// fails, and the functions below do nothing.
    explicit ProgramWindow(const char* display_name = nullptr, const char* title = "Quillfaren");
    ProgramWindow(const ProgramWindow&) = delete;
    ProgramWindow& operator=(const ProgramWindow&) = delete;
    ~ProgramWindow();

    /// Presses keys in their order and lets go of them, by the names that X gives them: {"Control_L", "e"}.
    void press(std::initializer_list<const char*> keys) const;
    /// As the close button does.
    void close() const;

private:
    _XDisplay* display_;
    unsigned long window_ = 0;
};

}  // namespace quillfaren
