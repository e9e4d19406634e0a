#include "tests/src/quillfaren/program/ProgramWindow.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <thread>

// Last, since its macros take names that the others use.
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/XTest.h>

namespace quillfaren {
namespace {

Window find_window(Display* display, Window parent, const char* title) {
    XTextProperty name{};
    if (XGetTextProperty(display, parent, &name, XInternAtom(display, "_NET_WM_NAME", False))) {
        const std::unique_ptr<unsigned char, int (*)(void*)> owner(name.value, XFree);
        if (std::string(reinterpret_cast<char*>(name.value)).starts_with(title)) return parent;
    }
    Window root = 0;
    Window grandparent = 0;
    Window* children = nullptr;
    unsigned count = 0;
    if (!XQueryTree(display, parent, &root, &grandparent, &children, &count)) return 0;
    Window found = 0;
    for (unsigned i = 0; i < count && !found; ++i) found = find_window(display, children[i], title);
    if (children) XFree(children);
    return found;
}

}  // namespace

ProgramWindow::ProgramWindow(const char* display_name, const char* title) : display_(XOpenDisplay(display_name)) {
    using namespace std::chrono_literals;
    // A window may vanish between two questions about it.
    XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });
    const auto deadline = std::chrono::steady_clock::now() + 20s;
    while (display_ && std::chrono::steady_clock::now() < deadline) {
        window_ = find_window(display_, DefaultRootWindow(display_), title);
        if (window_) return;
        std::this_thread::sleep_for(10ms);
    }
    ADD_FAILURE() << "No window has appeared.";
}

ProgramWindow::~ProgramWindow() {
    if (display_) XCloseDisplay(display_);
}

void ProgramWindow::press(std::initializer_list<const char*> keys) const {
    if (!window_) return;
    XSetInputFocus(display_, window_, RevertToNone, CurrentTime);
    for (const bool down : {true, false}) {
        for (const char* key : keys) {
            XTestFakeKeyEvent(display_, XKeysymToKeycode(display_, XStringToKeysym(key)), down, CurrentTime);
        }
    }
    XSync(display_, False);
}

void ProgramWindow::send_message(const char* type, std::initializer_list<long> data) const {
    if (!window_) return;
    XEvent event{};
    event.xclient.type = ClientMessage;
    event.xclient.window = window_;
    event.xclient.message_type = XInternAtom(display_, type, False);
    event.xclient.format = 32;
    std::ranges::copy(data, event.xclient.data.l);
    XSendEvent(display_, window_, False, NoEventMask, &event);
    XFlush(display_);
}

void ProgramWindow::close() const {
    send_message("WM_PROTOCOLS", {static_cast<long>(XInternAtom(display_, "WM_DELETE_WINDOW", False))});
}

void ProgramWindow::drag_over_from_lost_window() const {
    constexpr long no_window = 0x1234;
    send_message("XdndPosition", {no_window});
}

void ProgramWindow::destroy() const {
    if (!window_) return;
    XDestroyWindow(display_, window_);
    XFlush(display_);
}

}  // namespace quillfaren
