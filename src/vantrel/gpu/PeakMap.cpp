#include "vantrel/gpu/PeakMap.h"

#include <algorithm>
#include <cstring>

namespace vantrel::gpu {
namespace {

constexpr std::size_t channels = 4;
constexpr std::size_t texel_bytes = channels * sizeof(std::uint16_t);

/// A plain loop over all channels, which the compiler turns into vector code.
void raise_to(std::span<std::uint16_t> highest, const std::byte* row) {
    for (std::size_t i = 0; i < highest.size(); ++i) {
        std::uint16_t sample = 0;
        std::memcpy(&sample, row + i * sizeof sample, sizeof sample);
        highest[i] = std::max(highest[i], sample);
    }
}

}  // namespace

PeakMap::PeakMap(int width, int height)
    : columns_((width - 1) / block_size + 1), rows_((height - 1) / block_size + 1), peaks_(index_of(0, rows_)) {}

void PeakMap::add(const Area& area, std::size_t pitch_bytes, std::span<const std::byte> texels) {
    std::vector<std::uint16_t> highest(static_cast<std::size_t>(area.right - area.left + 1) * channels);
    for (int y = area.top; y <= area.bottom; ++y) {
        const auto offset = static_cast<std::size_t>(y - area.top) * pitch_bytes;
        raise_to(highest, texels.subspan(offset, highest.size() / channels * texel_bytes).data());
        if (y < area.bottom && (y + 1) % block_size != 0) continue;
        for (int x = area.left; x <= area.right; ++x) {
            const std::uint16_t* texel = &highest[static_cast<std::size_t>(x - area.left) * channels];
            std::uint16_t& peak = peaks_[index_of(x / block_size, y / block_size)];
            peak = std::max({peak, texel[0], texel[1], texel[2]});
        }
        std::ranges::fill(highest, 0);
    }
}

void PeakMap::add(const Area& area, std::uint16_t peak) {
    const Area blocks = blocks_of(area);
    for (int row = blocks.top; row <= blocks.bottom; ++row) {
        for (int column = blocks.left; column <= blocks.right; ++column) {
            peaks_[index_of(column, row)] = std::max(peaks_[index_of(column, row)], peak);
        }
    }
}

std::uint16_t PeakMap::peak_in(const Area& area) const {
    const Area blocks = blocks_of(area);
    std::uint16_t peak = 0;
    for (int row = blocks.top; row <= blocks.bottom; ++row) {
        for (int column = blocks.left; column <= blocks.right; ++column) {
            peak = std::max(peak, peaks_[index_of(column, row)]);
        }
    }
    return peak;
}

PeakMap::Area PeakMap::blocks_of(const Area& area) const {
    const auto block = [](int texel, int count) { return std::clamp(texel / block_size, 0, count - 1); };
    return {block(area.left, columns_), block(area.top, rows_), block(area.right, columns_), block(area.bottom, rows_)};
}

}  // namespace vantrel::gpu
