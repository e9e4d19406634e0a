#pragma once

#include "vantrel/image_processing/CfaLayout.h"

namespace vantrel::image_processing {

/// After how many sites, in a row and in a column, the filters repeat.
constexpr int pattern_size(const CfaLayout& cfa) { return cfa.kind == CfaKind::bayer ? 2 : 6; }

/// The filter at any site of a supported layout: 0 red, 1 green, 2 blue.
constexpr std::uint8_t color_at(const CfaLayout& cfa, int x, int y) {
    constexpr const char* bayer[] = {"RG", "GB"};
    constexpr const char* xtrans[] = {"GBRGRB", "RGGBGG", "BGGRGG", "GRBGBR", "BGGRGG", "RGGBGG"};
    const int size = pattern_size(cfa);
    const auto wrapped = [&](int site, int offset) { return ((site - offset) % size + size) % size; };
    const char color =
        (cfa.kind == CfaKind::bayer ? bayer : xtrans)[wrapped(y, cfa.offset_y)][wrapped(x, cfa.offset_x)];
    return color == 'R' ? 0 : color == 'G' ? 1 : 2;
}

/// The layout of this kind that has the filters `sensor_color_at(x, y)`, or an unsupported one.
template <typename ColorAt>
CfaLayout match_cfa_layout(CfaKind kind, const ColorAt& sensor_color_at) {
    const int size = pattern_size({kind});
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
