#include "quillfaren/ui/components/BitsViz.h"

#include <algorithm>
#include <cmath>

#include "kiv/DrawContext.h"
#include "kiv/color.h"

namespace quillfaren::ui::components {
namespace {

constexpr int bits_in_column = 3;

/// Neighbouring columns differ by the golden angle, so that no two look alike.
float generated_hue(int bit) {
    return 0.2F * static_cast<float>(bit % bits_in_column) + 2.39996F * static_cast<float>(bit / bits_in_column);
}

}  // namespace

BitsViz::BitsViz() { debug_name = "BitsViz"; }

void BitsViz::layout(kiv::DrawContext& /*context*/, kiv::LayoutPass pass) {
    if (pass == kiv::LPASS_FIT_WIDTH) size = {static_cast<float>(num_cols) * 10, static_cast<float>(num_rows) * 10};
}

void BitsViz::draw(kiv::DrawContext& context) {
    if (num_bits == 0) return;
    const kiv::Vector2f cell{std::floor(size.x / static_cast<float>(num_cols)),
                             std::floor(size.y / static_cast<float>(num_rows))};
    const float clear_inset = std::floor(std::min(cell.x, cell.y) * 0.35F);
    const float set_inset = std::max(1.0F, std::floor(clear_inset * 0.25F));
    vg::CommandList& list = context.shapes();
    for (int bit = 0; bit < num_bits; ++bit) {
        const bool is_set = (bits >> bit & 1U) != 0;
        const float inset = is_set ? set_inset : clear_inset;
        const float x = position.x + static_cast<float>(bit / bits_in_column) * cell.x + inset;
        const float y = position.y + static_cast<float>(bit % bits_in_column) * cell.y + inset;
        list.begin_path();
        list.rect(x, y, cell.x - 2 * inset, cell.y - 2 * inset);
        list.fill(cell_color(bit, is_set, context.theme->light));
    }
}

std::uint32_t BitsViz::cell_color(int bit, bool is_set, bool light) const {
    if (colors != nullptr) {
        const std::uint32_t grey = light ? 0xFF4C4C4C : 0xFF333333;
        return is_set ? colors[bit] : kiv::mix(grey, colors[bit], 0.1F);
    }
    const float hue = generated_hue(bit);
    if (is_set) return kiv::oklch_to_rgba8(light ? 0.7F : 0.8F, 0.3F, hue);
    return light ? kiv::oklch_to_rgba8(0.3F, 0.03F, hue) : kiv::oklch_to_rgba8(0.15F, 0.25F, hue);
}

}  // namespace quillfaren::ui::components
