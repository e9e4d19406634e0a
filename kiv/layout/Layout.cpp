#include "kiv/layout/Layout.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "kiv/Container.h"
#include "kiv/DrawContext.h"

namespace kiv {

namespace {

constexpr std::array pass_names{"LPASS_FIT_WIDTH",  "LPASS_GROW_SHRINK_WIDTH",   "LPASS_WRAP_TEXT",
                                "LPASS_FIT_HEIGHT", "LPASS_GROW_SHRINK_HEIGHTS", "LPASS_POS"};

void fit_stacked(DrawContext& context, Container& container, LayoutPass pass, float inset) {
    const Axis axis = pass == LPASS_FIT_WIDTH ? Axis::x : Axis::y;
    float min = along(container.min_size, axis);
    float max = along(container.max_size, axis);
    float size = 0;
    for (const ComponentPtr& child : container.children) {
        if (child == nullptr) continue;
        if (pass == LPASS_FIT_WIDTH) reset_layout(*child);
        child->layout(context, pass);
        min = std::ceil(std::max({along(child->layout_min, axis), along(child->min_size, axis), min}));
        max = std::floor(std::min(along(child->layout_max, axis), max));
        size = std::max(along(child->size, axis), size);
    }
    min += 2 * inset;
    max += 2 * inset;
    along(container.layout_min, axis) = min;
    along(container.layout_max, axis) = max;
    along(container.size, axis) = std::min(max, std::max(min, size + 2 * inset));
}

}  // namespace

const char* layout_pass_name(LayoutPass pass) { return pass_names[static_cast<std::size_t>(pass)]; }

float smallest_size(const Component& component, Axis axis) {
    return std::max(along(component.layout_min, axis), along(component.min_size, axis));
}

float largest_size(const Component& component, Axis axis) {
    return std::min(along(component.layout_max, axis), along(component.max_size, axis));
}

void reset_layout(Component& component) {
    component.size = {};
    component.layout_min = {};
    component.layout_max = {Component::unlimited, Component::unlimited};
}

void stacking_layout(DrawContext& context, Container& container, LayoutPass pass) {
    const float inset = std::ceil(container.rounding_inset(context));
    if (pass == LPASS_FIT_WIDTH || pass == LPASS_FIT_HEIGHT) {
        fit_stacked(context, container, pass, inset);
        return;
    }
    for (const ComponentPtr& child : container.children) {
        if (child == nullptr) continue;
        if (pass == LPASS_GROW_SHRINK_WIDTH || pass == LPASS_GROW_SHRINK_HEIGHTS) {
            child->size = container.size - Vector2f{2 * inset, 2 * inset};
        }
        if (pass == LPASS_POS) child->position = {inset, inset};
        child->layout(context, pass);
    }
}

}  // namespace kiv
