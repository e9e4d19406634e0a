#pragma once

#include <array>
#include <string>

#include "quillfaren/exif/load_exif.h"

namespace kiv {
class Container;
class Label;
}  // namespace kiv

namespace quillfaren::ui::components {

/// How a photo was taken, as texts to show. Unknown texts are empty, except in `numbers`.
struct ShotTexts {
    /// Speed, shutter, aperture and focal length.
    std::array<std::string, 4> numbers;
    std::string date_time;
    std::string camera;
    std::string lens;
    std::string author;
};

ShotTexts describe_shot(const ExifData& exif);

/// A row with the four numbers of a photo.
class ShotNumbers {
public:
    explicit ShotNumbers(kiv::Container& row);
    void show(const std::array<std::string, 4>& texts);

private:
    std::array<kiv::Label*, 4> labels_{};
};

}  // namespace quillfaren::ui::components
