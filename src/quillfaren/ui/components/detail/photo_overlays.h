#pragma once

#include <Eigen/Core>

#include "kiv/geometry.h"

namespace kiv {
class DrawContext;
}
namespace vg {
class CommandList;
}
namespace quillfaren::ai {
struct PhotoFeatures;
}

namespace quillfaren::ui::components {

struct GradientEditState;

/// Applies a transform of PhotoCanvas.
kiv::Vector2f to_canvas(const Eigen::Matrix4f& transform, const Eigen::Vector2f& point);

/// Draws the outlines and handles of all gradients. The list's origin is the canvas's centre.
void draw_gradients(vg::CommandList& list, const GradientEditState& state, const Eigen::Matrix4f& transform);

/// Draws boxes around what the analysis has found, with its mean colours. The origin of the context's lists is the
/// canvas's centre.
void draw_photo_features(kiv::DrawContext& context, const ai::PhotoFeatures& features,
                         const Eigen::Matrix4f& transform);

}  // namespace quillfaren::ui::components
