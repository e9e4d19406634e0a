#include "vantrel/rawspeed/RawImage.h"

#include <limits>

namespace rawspeed {

bool Area::lies_in(const Area& outer) const {
    const auto fits = [](std::int64_t first, std::int64_t count, std::int64_t outer_first, std::int64_t outer_count) {
        return count > 0 && first >= outer_first && first + count <= outer_first + outer_count;
    };
    return fits(origin.x, size.x, outer.origin.x, outer.size.x) && fits(origin.y, size.y, outer.origin.y, outer.size.y);
}

int SitePattern::at(int x, int y) const {
    const auto wrapped = [](int site, int period) { return (site % period + period) % period; };
    return values[static_cast<std::size_t>(wrapped(y, size.y) * size.x + wrapped(x, size.x))];
}

SitePattern SitePattern::seen_from(Point origin) const {
    SitePattern seen{size, {}};
    for (int y = 0; y < size.y; ++y) {
        for (int x = 0; x < size.x; ++x) seen.values.push_back(at(origin.x + x, origin.y + y));
    }
    return seen;
}

void RawImageData::set_patterns(const SitePattern& filters, const SitePattern& blacks, Point origin) {
    const Point crop_origin{crop.origin.x - origin.x, crop.origin.y - origin.y};
    cfa = {filters.seen_from(filters.size == Point{2, 2} ? crop_origin : Point{-origin.x, -origin.y})};
    black_levels = blacks.seen_from(crop_origin);
}

void RawImageData::allocate() {
    samples = vantrel::MemoryBuffer<std::uint16_t>({uncropped_size.y, row_stride(), 1, 1, 1});
}

bool is_possible_size(std::int64_t width, std::int64_t height) {
    return width >= 1 && width <= 65535 && height >= 1 && height <= 65535 &&
           3 * width * height <= std::numeric_limits<std::int32_t>::max();
}

}  // namespace rawspeed
