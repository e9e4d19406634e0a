#include "kiv/widgets/Fill.h"

#include "kiv/DrawContext.h"

namespace kiv {

Fill::Fill(Vector2f minimum_size) {
    debug_name = "Filler";
    flags = widget_flags();
    min_size = minimum_size;
}

void Fill::layout(DrawContext& context, LayoutPass pass) {
    if (pass == LPASS_FIT_HEIGHT) size.y = height_factor * context.theme->font_size(2);
}

void Fill::draw(DrawContext& /*context*/) {}

}  // namespace kiv
