#pragma once

#include <array>
#include <vector>

struct SDL_Cursor;

namespace kiv {

class Component;

/// The mouse pointers a component can ask for. When several do, the first in this list is shown.
enum class Cursor {
    wait,
    resize_horizontal,
    resize_vertical,
    resize_diagonal,
    move,
    pointer,
    text,
    standard,
};

/// The window's mouse pointer and the components that ask for one. Main thread only.
///
/// Components use Component::request_cursor and Component::release_cursor.
class CursorSet {
public:
    CursorSet();
    ~CursorSet();
    CursorSet(const CursorSet&) = delete;
    CursorSet& operator=(const CursorSet&) = delete;

    struct Request {
        Component* component;
        Cursor cursor;
    };

    /// Replaces the component's earlier request.
    void request(Component& component, Cursor cursor);
    void release(const Component& component);
    /// Shows the most urgent cursor asked for.
    void apply();

    const std::vector<Request>& requests() const { return requests_; }
    Cursor shown() const { return shown_; }

private:
    std::array<SDL_Cursor*, 8> cursors_{};
    std::vector<Request> requests_;
    Cursor shown_ = Cursor::standard;
};

}  // namespace kiv
