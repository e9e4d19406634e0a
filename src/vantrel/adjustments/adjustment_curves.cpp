#include "vantrel/adjustments/adjustment_curves.h"

#include "vantrel/adjustments/AdjustmentsModel.h"

namespace vantrel {

namespace {

std::shared_ptr<curves::HorizontalCurve> make_horizontal(float default_y, const Eigen::Vector2f& min,
                                                         const Eigen::Vector2f& max,
                                                         const CurvePoints& default_points) {
    auto curve = std::make_shared<curves::HorizontalCurve>(default_y);
    curve->min = min;
    curve->max = max;
    curve->default_points = default_points;
    curve->points = default_points;
    return curve;
}

std::shared_ptr<curves::HorizontalCurve> make_hue_curve(float default_y, float min_y, float max_y,
                                                        const CurvePoints& default_points) {
    auto curve = make_horizontal(default_y, {0, min_y}, {1, max_y}, default_points);
    curve->max_points = 16;
    curve->set_periodic(true);
    curve->set_smoothing(0.05F);
    return curve;
}

}  // namespace

std::shared_ptr<curves::UnitCurve> make_smart_curve() { return std::make_shared<curves::UnitCurve>(); }

std::shared_ptr<curves::HorizontalCurve> make_homomorphic_curve() {
    auto curve = make_horizontal(0, {-5, -2}, {5, 2}, AdjustmentsModelData{}.homomorphic_curve);
    curve->set_smoothing(1.1F);
    return curve;
}

std::shared_ptr<curves::HorizontalCurve> make_hue_hue_curve() {
    return make_hue_curve(0, -0.5F, 0.5F, AdjustmentsModelData{}.hsl_hh_curve);
}

std::shared_ptr<curves::HorizontalCurve> make_hue_saturation_curve() {
    return make_hue_curve(1, 0, 4, AdjustmentsModelData{}.hsl_hs_curve);
}

std::shared_ptr<curves::HorizontalCurve> make_hue_lightness_curve() {
    return make_hue_curve(1, 0.5F, 1.5F, AdjustmentsModelData{}.hsl_hl_curve);
}

}  // namespace vantrel
