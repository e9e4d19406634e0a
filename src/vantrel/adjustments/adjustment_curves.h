#pragma once

#include <memory>

#include "vantrel/curves/HorizontalCurve.h"
#include "vantrel/curves/UnitCurve.h"

/// The curves that an edit's points belong to. The panel edits the same curves that a render samples, so it shows what
/// the photo gets. Each starts with the points of an unchanged edit.
namespace vantrel {

std::shared_ptr<curves::UnitCurve> make_smart_curve();
std::shared_ptr<curves::HorizontalCurve> make_homomorphic_curve();
std::shared_ptr<curves::HorizontalCurve> make_hue_hue_curve();
std::shared_ptr<curves::HorizontalCurve> make_hue_saturation_curve();
std::shared_ptr<curves::HorizontalCurve> make_hue_lightness_curve();

}  // namespace vantrel
