#pragma once

#include <cstdint>

namespace vantrel::image_processing {

enum class CfaKind : std::int32_t { bayer = 0, xtrans = 1, unsupported = 2 };

/// The colour filters of a sensor. The offsets are the column and row of a red site for Bayer sensors, and those where
/// the pattern G B R G R B / R G G B G G begins for X-Trans sensors.
struct CfaLayout {
    CfaKind kind = CfaKind::unsupported;
    std::int32_t offset_x = 0;
    std::int32_t offset_y = 0;
};

}  // namespace vantrel::image_processing
