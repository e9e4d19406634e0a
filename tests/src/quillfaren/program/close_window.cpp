#include "tests/src/quillfaren/program/close_window.h"

#include <X11/Xlib.h>

#include <memory>
#include <thread>

namespace quillfaren {
namespace {

Window find_window(Display* display, Window parent, const std::string& title_beginning) {
    char* title = nullptr;
    if (XFetchName(display, parent, &title) && title) {
        const std::unique_ptr<char, int (*)(void*)> owner(title, XFree);
        if (std::string(title).starts_with(title_beginning)) return parent;
    }
    Window root = 0;
    Window grandparent = 0;
    Window* children = nullptr;
    unsigned count = 0;
    if (!XQueryTree(display, parent, &root, &grandparent, &children, &count)) return 0;
    Window found = 0;
    for (unsigned i = 0; i < count && !found; ++i) found = find_window(display, children[i], title_beginning);
    if (children) XFree(children);
    return found;
}

}  // namespace

bool close_window(const std::string& title_beginning, std::chrono::seconds timeout) {
    const std::unique_ptr<Display, int (*)(Display*)> display(XOpenDisplay(nullptr), XCloseDisplay);
    if (!display) return false;
    // A window may vanish between two questions about it.
    XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });
    const auto deadline = std::chrono::steady_clock::now() + timeout;
    Window window = 0;
    while (!(window = find_window(display.get(), DefaultRootWindow(display.get()), title_beginning))) {
        if (std::chrono::steady_clock::now() > deadline) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    XEvent event{};
    event.xclient.type = ClientMessage;
    event.xclient.window = window;
    event.xclient.message_type = XInternAtom(display.get(), "WM_PROTOCOLS", False);
    event.xclient.format = 32;
    event.xclient.data.l[0] = static_cast<long>(XInternAtom(display.get(), "WM_DELETE_WINDOW", False));
    XSendEvent(display.get(), window, False, NoEventMask, &event);
    XFlush(display.get());
    return true;
}

}  // namespace quillfaren
