#include "vantrel/rawspeed/detail/dng_bad_pixels.h"

#include <algorithm>

#include "vantrel/rawspeed/detail/dng_tags.h"

namespace rawspeed {
namespace {

enum Opcode : std::uint32_t { fix_bad_pixels_constant = 4, fix_bad_pixels_list = 5 };

/// Opcodes are made of big-endian 32-bit words, whatever the file's byte order.
class Words {
public:
    explicit Words(std::span<const std::byte> bytes) : rest_(bytes) {}

    bool has(std::size_t count) const { return rest_.size() >= 4 * count; }

    /// The next bytes, or fewer where the data ends.
    std::span<const std::byte> take(std::size_t size_bytes) {
        const auto taken = rest_.first(std::min(size_bytes, rest_.size()));
        rest_ = rest_.subspan(taken.size());
        return taken;
    }

    /// 0 beyond the end.
    std::uint32_t next() { return has(1) ? vexif::tiff::read_u32(take(4).data(), vexif::ByteOrder::big_endian) : 0; }

    /// A row and a column, kept within what a frame can have.
    Point next_site() {
        const std::uint32_t row = next(), column = next();
        return {static_cast<int>(std::min(column, 65535U)), static_cast<int>(std::min(row, 65535U))};
    }

private:
    std::span<const std::byte> rest_;
};

void read_list(Words list, std::vector<Area>& areas) {
    list.take(4);  // The phase of the filters, which the directory has told.
    const std::uint32_t points = list.next(), rectangles = list.next();
    for (std::uint32_t i = 0; i < points && list.has(2); ++i) areas.push_back({list.next_site(), {1, 1}});
    for (std::uint32_t i = 0; i < rectangles && list.has(4); ++i) {
        const Point first = list.next_site(), end = list.next_site();
        areas.push_back({first, {end.x - first.x, end.y - first.y}});
    }
}

}  // namespace

BadPixels read_bad_pixels(const DngSamples& stored) {
    const auto entry = stored.directory().find(dng::opcode_list_1);
    if (!entry) return {};
    // The constant is the value of bad pixels in the file. A linearization table may give it to good pixels too.
    const bool is_linearized = stored.directory().find(dng::linearization_table).has_value();

    BadPixels bad;
    Words opcodes(entry->bytes());
    for (std::uint32_t left = opcodes.next(); left > 0 && opcodes.has(4); --left) {
        const std::uint32_t opcode = opcodes.next();
        opcodes.take(8);  // Version and flags.
        Words parameters(opcodes.take(opcodes.next()));
        if (opcode == fix_bad_pixels_list) {
            read_list(parameters, bad.areas);
        } else if (opcode == fix_bad_pixels_constant && parameters.has(1) && !is_linearized) {
            if (const std::uint32_t value = parameters.next(); value <= 65535) bad.marker = value;
        }
    }

    std::erase_if(bad.areas, [&](const Area& area) { return !area.lies_in({{}, stored.size()}); });
    std::int64_t sites = 0;
    for (const Area& area : bad.areas) sites += std::int64_t{area.size.x} * area.size.y;
    // No camera is sold with such a sensor, and repairing areas that overlap could take hours.
    if (sites > std::int64_t{stored.size().x} * stored.size().y / 16) bad.areas.clear();
    return bad;
}

}  // namespace rawspeed
