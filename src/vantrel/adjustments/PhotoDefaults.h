#pragma once

#include <Eigen/Core>
#include <optional>

namespace vantrel {

/// What an edit leaves to the photo until the user chooses otherwise.
struct PhotoDefaults {
    /// EXIF orientation.
    int orientation = 1;
    /// The chromaticity of the light as the camera estimated it.
    std::optional<Eigen::Vector2d> as_shot_white_xy{};
};

}  // namespace vantrel
