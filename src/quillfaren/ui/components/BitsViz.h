#pragma once

#include <cstdint>

#include "kiv/Component.h"

namespace quillfaren::ui::components {

/// Shows a mask as a grid of cells: large and bright for a set bit, small and dark for a clear one. Bit 0 is at the top
/// left, bit 1 below it.
class BitsViz final : public kiv::Component {
public:
    BitsViz();

    void layout(kiv::DrawContext& context, kiv::LayoutPass pass) override;
    void draw(kiv::DrawContext& context) override;

    int num_bits = 24;
    int num_rows = 3;
    int num_cols = 8;
    std::uint64_t bits = 0;
    /// One colour for each bit, 0xAABBGGRR. Null for generated colours.
    const std::uint32_t* colors = nullptr;

private:
    std::uint32_t cell_color(int bit, bool is_set, bool light) const;
};

}  // namespace quillfaren::ui::components
