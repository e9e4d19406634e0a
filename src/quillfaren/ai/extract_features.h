#pragma once

#include <cstdint>

#include "quillfaren/ai/FeatureExtractorSuite.h"
#include "vantrel/common/Result.h"

namespace vantrel {
class TimerSuite;
namespace ds {
struct ColorInfo;
}
}  // namespace vantrel
namespace vexif {
struct ExifData;
}

namespace quillfaren::ai {

/// Analyses a photo, unless the record is complete and of the current version or a newer one. After a failure the
/// record is as it was. Any thread.
///
/// `image` has the camera's three channels as planes, as a level of detail does; an eighth of the photo's size
/// is enough. `orientation` is the EXIF code with which the photo is shown. Luminances in the record are those that an
/// edit without changes shows, so they mean the same for every camera.
vantrel::Result<void> extract_features(PhotoFeatures& features, const FeatureExtractorSuite& suite,
                                       const vantrel::ds::ColorInfo& color_info, vantrel::TimerSuite& timers,
                                       const vantrel::HalideBuffer<std::uint16_t, 3>& image, std::int32_t orientation);

void fill_exif_features(PhotoFeatures& features, const vexif::ExifData& exif);

}  // namespace quillfaren::ai
