#include "kiv/widgets/Label.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "kiv/DrawContext.h"

namespace kiv {

Label::Label(std::string text) {
    debug_name = !text.empty() && text.size() < 20 ? text : "Label";
    text_layout.set_text(std::move(text));
}

void Label::apply_style(const DrawContext& context) {
    text_layout.font = context.font_of(*this);
    text_layout.font_size = context.font_size_of(*this);
    text_layout.alignment = alignment;
    text_layout.justify = justify;
    text_layout.elide = elide;
}

Vector2f Label::outer_space(const DrawContext& context) const {
    return 2 * context.theme->label_padding + margins.size();
}

void Label::set_text(std::string text) {
    text_layout.set_text(std::move(text));
    request_update(true, true);
}

void Label::set_text(DrawContext& context, std::string text) {
    text_layout.set_text(std::move(text));
    if (context.theme == nullptr) return;  // The first layout is still to come.
    apply_style(context);
    text_layout.layout(context, LPASS_FIT_WIDTH);
    text_layout.width = size.x - outer_space(context).x;
    text_layout.layout(context, LPASS_WRAP_TEXT);
    text_layout.height = size.y - outer_space(context).y;
    text_layout.layout(context, LPASS_POS);
}

void Label::layout(DrawContext& context, LayoutPass pass) {
    apply_style(context);
    const Vector2f space = outer_space(context);
    switch (pass) {
        case LPASS_FIT_WIDTH:
            text_layout.layout(context, pass);
            size = {std::max(1.0F, space.x + text_layout.natural_width()), space.y + text_layout.natural_height()};
            layout_min.x = elide ? 0 : std::ceil(wrap ? space.x + text_layout.widest_run() : size.x);
            break;
        case LPASS_GROW_SHRINK_WIDTH:
            text_layout.width = size.x - space.x;
            break;
        case LPASS_WRAP_TEXT:
            text_layout.layout(context, pass);
            size.y = layout_min.y = space.y + text_layout.height;
            break;
        case LPASS_POS:
            text_layout.height = size.y - space.y;
            text_layout.layout(context, pass);
            break;
        default:
            break;
    }
}

void Label::draw(DrawContext& context) { context.theme->draw_label(context, *this); }

}  // namespace kiv
