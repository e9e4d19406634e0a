#pragma once

#include <filesystem>
#include <limits>
#include <string>
#include <string_view>
#include <vector>

#include "vantrel/common/Result.h"
#include "vantrel/rawspeed/RawImage.h"

namespace rawspeed {

/// A sensor's levels in a range of sensitivities.
struct CameraSensorInfo {
    int min_iso = 0;
    int max_iso = std::numeric_limits<int>::max();
    /// Begins at the frame's origin.
    SitePattern black_levels;
    int white_level = 65535;
};

/// What a camera's files don't tell.
struct Camera {
    /// As they stand in the EXIF record.
    std::string make;
    std::string model;
    /// How the file is stored, such as "14bit-compressed".
    std::string mode;

    /// Begins at the frame's origin.
    ColorFilterArray cfa;
    /// A width or height of 0 or less counts from the frame's right or lower edge.
    Area crop;
    std::vector<CameraSensorInfo> sensors;
    /// XYZ to camera in daylight, three rows one after the other; may be empty.
    std::vector<float> color_matrix;

    /// The first whose range holds the ISO, or null.
    const CameraSensorInfo* getSensorInfo(int iso) const;
};

/// The camera database; res/vantrel/cameras.xml shows its form. Any thread: it never changes.
class CameraMetaData {
public:
    CameraMetaData() = default;
    /// A file that is missing or damaged is logged, and gives a database without cameras.
    explicit CameraMetaData(const std::filesystem::path& path);

    static vantrel::Result<CameraMetaData> parse(std::string_view xml);

    /// Null when there is no such entry.
    const Camera* getCamera(std::string_view make, std::string_view model, std::string_view mode) const;

private:
    std::vector<Camera> cameras_;
};

}  // namespace rawspeed
