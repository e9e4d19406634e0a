#include "kiv/Cursor.h"

#include <SDL3/SDL_init.h>
#include <SDL3/SDL_mouse.h>

#include <algorithm>

#include "kiv/Component.h"

namespace kiv {

namespace {

constexpr std::array system_cursors{
    SDL_SYSTEM_CURSOR_WAIT, SDL_SYSTEM_CURSOR_EW_RESIZE, SDL_SYSTEM_CURSOR_NS_RESIZE, SDL_SYSTEM_CURSOR_NWSE_RESIZE,
    SDL_SYSTEM_CURSOR_MOVE, SDL_SYSTEM_CURSOR_POINTER,   SDL_SYSTEM_CURSOR_TEXT,      SDL_SYSTEM_CURSOR_DEFAULT};

}  // namespace

CursorSet::CursorSet() {
    static_assert(system_cursors.size() == static_cast<std::size_t>(Cursor::standard) + 1);
    // Once SDL's video has ended, SDL_CreateSystemCursor would still try to reach the window system.
    if (SDL_WasInit(SDL_INIT_VIDEO) == 0) return;
    for (std::size_t i = 0; i < cursors_.size(); ++i) cursors_[i] = SDL_CreateSystemCursor(system_cursors[i]);
}

CursorSet::~CursorSet() {
    for (SDL_Cursor* cursor : cursors_) SDL_DestroyCursor(cursor);
}

void CursorSet::request(Component& component, Cursor cursor) {
    const auto request = std::ranges::find(requests_, &component, &Request::component);
    if (request != requests_.end()) {
        request->cursor = cursor;
    } else {
        requests_.push_back({&component, cursor});
    }
    apply();
}

void CursorSet::release(const Component& component) {
    if (std::erase_if(requests_, [&](const Request& request) { return request.component == &component; }) > 0) apply();
}

void CursorSet::apply() {
    Cursor cursor = Cursor::standard;
    for (const Request& request : requests_) cursor = std::min(cursor, request.cursor);
    if (cursor == shown_) return;
    shown_ = cursor;
    SDL_SetCursor(cursors_[static_cast<std::size_t>(cursor)]);
}

}  // namespace kiv
