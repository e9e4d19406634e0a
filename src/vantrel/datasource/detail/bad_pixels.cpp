#include "vantrel/datasource/detail/bad_pixels.h"

#include <algorithm>

#include "vantrel/image_processing/cfa_patterns.h"

namespace vantrel::ds {
namespace {

/// Within this distance of any site, both kinds of pattern have others of its colour.
constexpr int reach = 2;

/// In the picture's coordinates.
std::uint16_t& sample_at(const DecodedFrame& frame, int x, int y) {
    return frame.samples[std::ptrdiff_t{frame.crop.origin.y + y} * frame.row_stride + frame.crop.origin.x + x];
}

/// Of the samples that aren't `unknown`, the nearer ones counting more. `unknown` when there are none.
std::uint16_t mean_around(const DecodedFrame& frame, const image_processing::CfaLayout& cfa, int x, int y,
                          std::uint16_t unknown) {
    const auto color = color_at(cfa, x, y);
    float sum = 0, weights = 0;
    for (int row = std::max(y - reach, 0); row <= std::min(y + reach, frame.crop.size.y - 1); ++row) {
        for (int column = std::max(x - reach, 0); column <= std::min(x + reach, frame.crop.size.x - 1); ++column) {
            const std::uint16_t sample = sample_at(frame, column, row);
            const int distance_squared = (column - x) * (column - x) + (row - y) * (row - y);
            if (sample == unknown || distance_squared == 0 || color_at(cfa, column, row) != color) continue;
            const float weight = 1 / static_cast<float>(distance_squared);
            sum += weight * sample;
            weights += weight;
        }
    }
    return weights > 0 ? static_cast<std::uint16_t>(sum / weights + 0.5f) : unknown;
}

/// Those that lie in the picture, in its coordinates.
template <typename Visit>
void for_each_listed_site(const DecodedFrame& frame, const Visit& visit) {
    const auto& [picture_origin, picture_size] = frame.crop;
    for (const auto& [origin, size] : frame.bad_pixels.areas) {
        const int left = origin.x - picture_origin.x, top = origin.y - picture_origin.y;
        for (int y = std::max(top, 0); y < std::min(top + size.y, picture_size.y); ++y) {
            for (int x = std::max(left, 0); x < std::min(left + size.x, picture_size.x); ++x) visit(x, y);
        }
    }
}

}  // namespace

void fixBadPixels(const DecodedFrame& frame, const image_processing::CfaLayout& cfa) {
    const auto& marker = frame.bad_pixels.marker;
    const std::uint16_t unknown = marker.value_or(0);
    const auto repair = [&](int x, int y) { sample_at(frame, x, y) = mean_around(frame, cfa, x, y, unknown); };
    // All are marked first, so that none spoils its neighbour.
    for_each_listed_site(frame, [&](int x, int y) { sample_at(frame, x, y) = unknown; });
    for_each_listed_site(frame, repair);
    if (!marker) return;

    const auto [width, height] = frame.crop.size;
    for (int y = 0; y < height; ++y) {
        const std::uint16_t* row = &sample_at(frame, 0, y);
        // Hardly a row has any, and counting takes whole vectors at a time.
        if (std::count(row, row + width, unknown) == 0) continue;
        for (int x = 0; x < width; ++x) {
            if (row[x] == unknown) repair(x, y);
        }
    }
}

}  // namespace vantrel::ds
