#pragma once

#include <Eigen/Core>

namespace vantrel {

/// What a gradient changes where it is in full effect; 0 is no change. Temperature is in steps of 0.1 % of the photo's,
/// and tint in steps of 0.00025. The rest are in the units of the settings of the same name.
struct LocalDelta {
    float exposure = 0;
    float contrast = 0;
    float contrast_locality = 0;
    float contrast_turning_point = 0;
    float temperature = 0;
    float tint = 0;
    float saturation = 0;
    float texture_boost = 0;
    float quick_denoise = 0;
    float sharpening = 0;
    float chroma_denoising = 0;
};

// Points are in 0 … 1 across the photo as the camera stored it, before any orientation.

/// Grows from no effect at `p1` to the full effect at `p0`, where the arrow drawn over the photo points.
struct LinearGradient {
    Eigen::Vector2f p0{0, 0};
    Eigen::Vector2f p1{0, 0};
    LocalDelta delta{};
};

/// Takes effect within the ellipse, or outside of it.
struct EllipticalGradient {
    Eigen::Vector2f center{0, 0};
    /// From the centre to two points of the rim. The matrix with these columns turns the unit circle into the ellipse.
    Eigen::Vector2f control_vec_0{0, 0};
    Eigen::Vector2f control_vec_1{0, 0};
    float feather = 0.5F;  ///< 0 a hard edge … 1 fading from the centre on
    bool outside = false;
    LocalDelta delta{};
};

}  // namespace vantrel
