#include "vantrel/datasource/LibRawStream.h"

#include "vexif/tiff.h"

namespace vantrel::ds {
namespace {

/// LibRaw copies a pattern of 36 filters and does not stop after them, unless the directory has said before that the
/// pattern measures 6 × 6.
bool has_endless_filter_pattern(std::span<const std::byte> file) {
    constexpr std::uint16_t pattern_size_tag = 0x828D;
    constexpr std::uint16_t pattern_tag = 0x828E;
    constexpr std::uint16_t kodak_pattern_tag = 0xFD09;
    const auto tiff = vexif::tiff::File::open(file);
    if (!tiff) return false;
    for (const auto& [directory, role, depth] : tiff->directories()) {
        bool is_6_by_6 = false;
        for (std::size_t i = 0; i < directory.size(); ++i) {
            const auto entry = directory[i];
            if (entry.tag() == pattern_size_tag) {
                is_6_by_6 = entry.type() == vexif::tiff::Type::u16 && entry.u32(0) == 6 && entry.u32(1) == 6;
            }
            if (entry.tag() != pattern_tag && entry.tag() != kodak_pattern_tag) continue;
            // The count as it stands in the file: LibRaw does not check that the values are there.
            const std::size_t count_offset = directory.offset() + 2 + 12 * i + 4;
            const auto count = vexif::tiff::read_u32(file.data() + count_offset, tiff->byte_order());
            if (count == 36 && !(is_6_by_6 && entry.tag() == pattern_tag)) return true;
        }
    }
    return false;
}

}  // namespace

// LibRaw only reads from the buffer, whatever its signature says.
LibRawStream::LibRawStream(std::span<const std::byte> file)
    : LibRaw_buffer_datastream(const_cast<std::byte*>(file.data()), file.size()) {
    if (has_endless_filter_pattern(file)) reads_left_ = 0;
}

}  // namespace vantrel::ds
