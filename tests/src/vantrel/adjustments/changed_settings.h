#pragma once

#include "vantrel/adjustments/AdjustmentsModel.h"
#include "vantrel/adjustments/detail/adjustment_fields.h"

namespace vantrel {

// Each kind of setting gets another valid value.
template <typename T>
inline void change(RangedValue<T>& setting) {
    setting.set(setting.value == setting.max ? setting.min : setting.max);
}
inline void change(double& aspect_ratio) { aspect_ratio = 1.5; }
inline void change(SourceIlluminant& illuminant) {
    illuminant = {SourceIlluminant::Mode::auto_edit, Eigen::Vector2d{0.4, 0.39}};
}
inline void change(SpotHealing&) {}
inline void change(LensCorrection& correction) {
    correction = {1.5F, {1, {0.98F, 0, 0.02F, 0, 0}}, {1, {-0.1F, 0.2F, 0}}, {1, {1.001F, 0, 0, 0.999F, 0, 0}}};
}
inline void change(std::vector<LinearGradient>& gradients) {
    gradients = {{.p0 = {0.125F, 0.25F}, .p1 = {0.375F, 0.5F}, .delta = {.exposure = -1, .chroma_denoising = 0.5F}}};
}
inline void change(std::vector<EllipticalGradient>& gradients) {
    gradients = {{.center = {0.5F, 0.5F},
                  .control_vec_0 = {0.1F, 0},
                  .control_vec_1 = {0, 0.2F},
                  .feather = 0.25F,
                  .outside = true,
                  .delta = {.temperature = 120}}};
}
inline void change(CurvePoints& points) { points = {{0.25F, 0.5F}, {0.75F, 0.5F}}; }
template <typename T>
inline void change(Eigen::Matrix<T, 2, 1>& point) {
    point += Eigen::Matrix<T, 2, 1>{T{0.125}, T{0.0625}};
}
template <std::size_t N>
inline void change(std::array<float, N>& values) {
    values[1] += 0.1F;
}

/// A model in which every setting differs from its default. Its mask of modified groups is empty.
inline AdjustmentsModel all_changed() {
    AdjustmentsModel model;
    detail::for_each_field(adjustment_groups::all, [&](const auto& field) { change(model.*field.member); });
    return model;
}

}  // namespace vantrel
