#include "kiv/ModernTheme.h"

namespace kiv {

void ModernTheme::draw_curve_editor(DrawContext& /*context*/, CurveEditor& /*editor*/) {}
void ModernTheme::draw_chromaticity_picker(DrawContext& /*context*/, ChromaticityPicker& /*picker*/,
                                           const std::array<float, 9>& /*xyz_to_display*/,
                                           const std::function<float(float)>& /*display_encoding*/) {}

}  // namespace kiv
