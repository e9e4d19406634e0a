#include "kiv/Popup.h"

#include <SDL3/SDL_timer.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "kiv/Gui.h"
#include "vantrel/common/assertion.h"

namespace kiv {

namespace {

Vector2f part_of(Vector2f size, Popup::Percent percent) {
    return {size.x * percent.x / 100.0F, size.y * percent.y / 100.0F};
}

}  // namespace

Popup::Popup(Component* anchor) : anchor_(anchor) {
    debug_name = "Popup";
    flags.background = flags.border = flags.shadow = true;
    flags.rounding = 2;
    if (anchor != nullptr) {
        pivot = {0, 0};
        anchor_point = {100, 0};
    }
}

Popup::~Popup() = default;

bool Popup::contains(Vector2f point) const {
    const Vector2f local = point - position;
    if (local.x < 0 || local.y < 0 || local.x > size.x || local.y > size.y) return false;
    return !only_children_hit || std::ranges::any_of(children, [&](const ComponentPtr& child) {
        return child != nullptr && child->contains(local);
    });
}

bool Popup::is_unseen() const {
    constexpr std::uint64_t reaction_ms = 500;
    return comes_unasked && SDL_GetTicks() < opened_ms_ + reaction_ms;
}

void Popup::layout(DrawContext& context, LayoutPass pass) {
    const Vector2f window_size = gui()->root()->size;
    if (pass == LPASS_GROW_SHRINK_WIDTH) size.x = std::min(size.x, window_size.x);
    if (pass == LPASS_GROW_SHRINK_HEIGHTS) size.y = std::min(size.y, window_size.y);
    if (pass == LPASS_POS) {
        const Vector2f place = (anchor_ != nullptr ? anchor_->absolute_position() + part_of(anchor_->size, anchor_point)
                                                   : part_of(window_size, anchor_point)) -
                               part_of(size, pivot);
        const Vector2f room = window_size - size;
        position = {std::max(0.0F, std::min(room.x, std::round(place.x))),
                    std::max(0.0F, std::min(room.y, std::round(place.y)))};
    }
    Container::layout(context, pass);
}

void Popup::close() {
    if (Gui* const owner = gui()) owner->close_popup(this);
}

void Popup::close_alone() {
    comes_unasked = true;
    close();
}

void Popup::close_then(std::function<void()> callback) {
    close();
    callback();
}

void Popup::place_at_mouse() {
    const Gui* const owner = gui();
    VANTREL_ASSERT(owner != nullptr, "A popup can be placed at the mouse once it is part of an interface.");
    const Vector2f window_size = owner->root()->size;
    anchor_point = {owner->mouse().x / window_size.x * 100.0F, owner->mouse().y / window_size.y * 100.0F};
}

}  // namespace kiv
