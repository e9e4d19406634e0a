#pragma once

#include "vantrel/common/assertion.h"
#include "vantrel/image_processing/CfaLayout.h"

namespace vantrel::image_processing {

/// The filters of a kind of sensor, from a layout's offset on.
struct CfaPattern {
    /// The filters repeat after this many sites, in a row and in a column.
    int size;
    const char* rows[6];
};
inline constexpr CfaPattern bayer_pattern{2, {"RG", "GB"}};
inline constexpr CfaPattern xtrans_pattern{6, {"GBRGRB", "RGGBGG", "BGGRGG", "GRBGBR", "BGGRGG", "RGGBGG"}};

// All of these need a supported kind.

constexpr const CfaPattern& pattern_of(CfaKind kind) {
    switch (kind) {
        case CfaKind::bayer:
            return bayer_pattern;
        case CfaKind::xtrans:
            return xtrans_pattern;
        case CfaKind::unsupported:
            break;
    }
    VANTREL_ASSERT(false, "This kind of sensor has no known pattern");
}

constexpr int pattern_size(const CfaLayout& cfa) { return pattern_of(cfa.kind).size; }

/// The filter at any site: 0 red, 1 green, 2 blue.
constexpr std::uint8_t color_at(const CfaLayout& cfa, int x, int y) {
    const CfaPattern& pattern = pattern_of(cfa.kind);
    const auto wrapped = [&](int site, int offset) {
        return ((site - offset) % pattern.size + pattern.size) % pattern.size;
    };
    const char color = pattern.rows[wrapped(y, cfa.offset_y)][wrapped(x, cfa.offset_x)];
    return color == 'R' ? 0 : color == 'G' ? 1 : 2;
}

/// The layout of this kind that has the filters `sensor_color_at(x, y)`, or an unsupported one.
template <typename ColorAt>
CfaLayout match_cfa_layout(CfaKind kind, const ColorAt& sensor_color_at) {
    const int size = pattern_of(kind).size;
    for (int offset = 0; offset < size * size; ++offset) {
        const CfaLayout cfa{kind, offset / size, offset % size};
        bool matches = true;
        for (int site = 0; matches && site < size * size; ++site) {
            matches = sensor_color_at(site % size, site / size) == color_at(cfa, site % size, site / size);
        }
        if (matches) return cfa;
    }
    return {};
}

}  // namespace vantrel::image_processing
