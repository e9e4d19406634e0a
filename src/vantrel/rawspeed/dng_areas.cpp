#include "vantrel/rawspeed/dng_areas.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "vantrel/rawspeed/detail/dng_tags.h"

namespace rawspeed {
namespace {

/// The tag's first numbers, rounded and kept within what a coordinate can be. Those that it lacks are 0.
template <std::size_t count>
std::array<int, count> read_coordinates(const vexif::tiff::Entry& entry) {
    std::array<int, count> coordinates{};
    for (std::size_t i = 0; i < count; ++i) {
        const double value = entry.number(i);
        if (value > 0) coordinates[i] = static_cast<int>(std::lround(std::min(value, 65536.0)));
    }
    return coordinates;
}

Area overlap(const Area& a, const Area& b) {
    const auto end = [](const Area& area) { return Point{area.origin.x + area.size.x, area.origin.y + area.size.y}; };
    const Point origin{std::max(a.origin.x, b.origin.x), std::max(a.origin.y, b.origin.y)};
    return {origin, {std::min(end(a).x, end(b).x) - origin.x, std::min(end(a).y, end(b).y) - origin.y}};
}

}  // namespace

std::optional<vexif::tiff::Directory> find_raw_directory(const vexif::tiff::File& file) {
    for (const auto& [directory, role, depth] : file.directories()) {
        const std::uint32_t photometric = directory.u32_or(dng::photometric_interpretation, 0);
        const bool is_raw = photometric == dng::photometric_cfa || photometric == dng::photometric_linear_raw;
        if (is_raw && directory.u32_or(dng::new_subfile_type, 0) == 0) return directory;
    }
    return std::nullopt;
}

std::optional<Area> read_active_area(const vexif::tiff::Directory& raw) {
    const auto width = raw.find(dng::image_width), height = raw.find(dng::image_length);
    if (!width || !height) return std::nullopt;
    const Area frame{{}, {read_coordinates<1>(*width)[0], read_coordinates<1>(*height)[0]}};
    const auto edges = raw.find(dng::active_area);
    if (!edges) return frame;
    const auto [top, left, bottom, right] = read_coordinates<4>(*edges);
    const Area area{{left, top}, {right - left, bottom - top}};
    return area.lies_in(frame) ? std::optional(area) : std::nullopt;
}

Area crop_by_default(const vexif::tiff::Directory& raw, const Area& visible) {
    const auto active = read_active_area(raw);
    const auto origin = raw.find(dng::default_crop_origin), size = raw.find(dng::default_crop_size);
    if (!active || !origin || !size) return visible;
    const auto [x, y] = read_coordinates<2>(*origin);
    const auto [width, height] = read_coordinates<2>(*size);
    const Area crop{{active->origin.x + x, active->origin.y + y}, {width, height}};
    const Area cropped = overlap(crop, visible);
    return crop.lies_in(*active) && cropped.lies_in(visible) ? cropped : visible;
}

}  // namespace rawspeed
