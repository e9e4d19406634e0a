#include "quillfaren/exif/load_exif_from_directories.h"

#include <spdlog/spdlog.h>

#include <algorithm>
#include <cstring>
#include <limits>
#include <optional>
#include <string_view>

#include "vexif/values.h"

namespace quillfaren {
namespace {

using vantrel::Error;
using vantrel::Result;
using vexif::tiff::Entry;

Error make_error(const char* reason) {
    return {.context = "exif", .message = "could not load metadata", .reason = reason};
}

std::optional<Entry> find(const TiffDirectories& directories, std::uint16_t tag) {
    for (const auto& linked : directories) {
        const auto entry = linked.directory.find(tag);
        if (entry && entry->count() > 0) return entry;
    }
    return std::nullopt;
}

std::optional<Entry> find_either(const TiffDirectories& directories, std::uint16_t tag, std::uint16_t other_tag) {
    const auto entry = find(directories, tag);
    return entry ? entry : find(directories, other_tag);
}

template <typename Matrix>
void read_color_matrix(const TiffDirectories& directories, std::uint16_t matrix_tag, std::uint16_t illuminant_tag,
                       Matrix& matrix, vexif::Field<std::uint16_t>& illuminant) {
    const auto entry = find(directories, matrix_tag);
    if (!entry || entry->count() < 9) return;
    matrix.is_set = true;
    matrix.count = static_cast<std::uint32_t>(std::min(entry->count(), matrix.values.size()));
    for (std::size_t i = 0; i < matrix.count; ++i) matrix.values[i] = entry->signed_rational(i);
    const auto code = find(directories, illuminant_tag);
    if (code) illuminant.set(static_cast<std::uint16_t>(code->u32()));
}

vexif::Image& set_single_image(ExifData& exif) {
    exif.image_count = 1;
    exif.images[0] = {};
    exif.images[0].kind = vexif::ImageKind::full_resolution;
    return exif.images[0];
}

void set_size(vexif::Image& image, std::uint32_t width, std::uint32_t height) {
    constexpr std::uint32_t limit = std::numeric_limits<std::int32_t>::max();
    image.width.set(static_cast<std::int32_t>(std::min(width, limit)));
    image.height.set(static_cast<std::int32_t>(std::min(height, limit)));
}

void read_tiff(const TiffDirectories& directories, ExifData& exif) {
    if (const auto make = find(directories, 0x010F)) {
        const std::string_view text = make->text();
        exif.set_text(exif.make, text == "NIKON COORPORATION" ? "Nikon" : text);
    }
    if (const auto model = find(directories, 0x0110)) {
        constexpr std::string_view maker = "NIKON ";
        const std::string_view text = model->text();
        exif.set_text(exif.model, text.starts_with(maker) ? text.substr(maker.size()) : text);
    }
    if (const auto artist = find_either(directories, 0x013B, 0x8298)) exif.set_text(exif.artist, artist->text());
    exif.date_time_original.reset();
    if (const auto date = find_either(directories, 0x9003, 0x0132)) {
        const auto parsed = vexif::parse_date_time(date->text());
        if (parsed) exif.date_time_original.set(*parsed);
    }

    exif.iso_speed.set(static_cast<std::uint16_t>(std::min(get_u32_or(directories, 0x8827, 0), 65535u)));
    exif.f_number.set(get_rational_or(directories, 0x829D, {0, 1}));
    exif.focal_length.set(get_rational_or(directories, 0x920A, {0, 1}));
    exif.exposure_time.set(get_rational_or(directories, 0x829A, {0, 1}));
    spdlog::debug("[RawSpeed] iso: {}, f_number: {}, focal_length: {}, exposure_time: {}", exif.iso_speed.value,
                  exif.f_number.value.value(), exif.focal_length.value.value(), exif.exposure_time.value.value());

    vexif::Image& image = set_single_image(exif);
    image.orientation.set(static_cast<std::uint16_t>(get_u32_or(directories, 0x0112, 1)));
    const auto [width, height] = image_size_from_tiff(directories);
    set_size(image, width, height);

    read_color_matrix(directories, 0xC621, 0xC65A, exif.color_matrix_1, exif.calibration_illuminant_1);
    read_color_matrix(directories, 0xC622, 0xC65B, exif.color_matrix_2, exif.calibration_illuminant_2);
}

/// Canon's CIFF format, the body of a CRW file: a heap whose last four bytes point at its directory; a directory entry
/// may be another heap.
class CiffHeap {
public:
    struct Entry {
        std::uint16_t tag = 0;
        std::span<const std::byte> bytes;
    };

    CiffHeap(std::span<const std::byte> bytes, vexif::ByteOrder order) : bytes_(bytes), order_(order) {}

    std::optional<Entry> find(std::uint16_t tag) const {
        // Heaps of a damaged file can lie in each other without end.
        int heaps_left = 100;
        return find(tag, heaps_left);
    }

private:
    std::optional<Entry> find(std::uint16_t tag, int& heaps_left) const {
        constexpr std::size_t entry_size = 10;
        if (bytes_.size() < 6 || heaps_left-- <= 0) return std::nullopt;
        const std::size_t directory = vexif::tiff::read_u32(&bytes_[bytes_.size() - 4], order_);
        if (directory > bytes_.size() - 6) return std::nullopt;
        const std::size_t fitting = (bytes_.size() - directory - 2) / entry_size;
        const std::size_t count = std::min<std::size_t>(vexif::tiff::read_u16(&bytes_[directory], order_), fitting);
        for (std::size_t i = 0; i < count; ++i) {
            const Entry entry = entry_at(directory + 2 + i * entry_size);
            if (entry.tag == tag) return entry;
            constexpr int type_mask = 0x3800, heap_type = 0x2800, other_heap_type = 0x3000;
            const int type = entry.tag & type_mask;
            if (type != heap_type && type != other_heap_type) continue;
            if (const auto found = CiffHeap{entry.bytes, order_}.find(tag, heaps_left)) return found;
        }
        return std::nullopt;
    }

    Entry entry_at(std::size_t position) const {
        const std::size_t size = vexif::tiff::read_u32(&bytes_[position + 2], order_);
        const std::size_t offset = vexif::tiff::read_u32(&bytes_[position + 6], order_);
        const bool is_inside = offset <= bytes_.size() && size <= bytes_.size() - offset;
        return {vexif::tiff::read_u16(&bytes_[position], order_),
                is_inside ? bytes_.subspan(offset, size) : std::span<const std::byte>{}};
    }

    std::span<const std::byte> bytes_;
    vexif::ByteOrder order_;
};

bool is_crw(std::span<const std::byte> file) {
    constexpr std::string_view identifier = "HEAPCCDR";
    return file.size() > 14 && std::memcmp(&file[6], identifier.data(), identifier.size()) == 0;
}

void read_crw(std::span<const std::byte> file, ExifData& exif) {
    constexpr std::uint16_t tag_sensor_info = 0x1031, tag_exif = 0x300B;
    const auto order = file[0] == std::byte{'M'} ? vexif::ByteOrder::big_endian : vexif::ByteOrder::little_endian;
    const std::size_t heap_start = vexif::tiff::read_u32(&file[2], order);
    const CiffHeap heap{file.subspan(std::min(heap_start, file.size())), order};
    vexif::Image& image = set_single_image(exif);
    if (const auto sensor = heap.find(tag_sensor_info); sensor && sensor->bytes.size() > 10) {
        set_size(image, vexif::tiff::read_u16(&sensor->bytes[2], order),
                 vexif::tiff::read_u16(&sensor->bytes[4], order));
    }
    if (const auto entry = heap.find(tag_exif)) {
        spdlog::debug("Found EXIF ciff-tag: type={}, count={}", entry->tag & 0x3800, entry->bytes.size());
    }
}

}  // namespace

Result<void> load_exif_data__rawspeed(std::span<const std::byte> file, ExifData& exif,
                                      const rawspeed::CameraMetaData*) {
    if (is_crw(file)) {
        read_crw(file, exif);
        return {};
    }
    const auto tiff = vexif::tiff::File::open(file);
    if (!tiff) return make_error("unsupported RawSpeed decoder");
    const TiffDirectories directories = tiff->directories();
    if (directories.empty()) return make_error("The file has no directory.");
    read_tiff(directories, exif);
    return {};
}

std::uint32_t get_u32_or(const TiffDirectories& directories, std::uint16_t tag, std::uint32_t otherwise) {
    const auto entry = find(directories, tag);
    return entry ? entry->u32() : otherwise;
}

vexif::Rational get_rational_or(const TiffDirectories& directories, std::uint16_t tag, vexif::Rational otherwise) {
    const auto entry = find(directories, tag);
    return entry ? entry->rational() : otherwise;
}

std::pair<std::uint32_t, std::uint32_t> image_size_from_tiff(const TiffDirectories& directories) {
    constexpr std::uint16_t tag_width = 0x0100, tag_height = 0x0101, tag_fuji_width = 0xF001, tag_fuji_height = 0xF002;
    if (const auto width = find(directories, tag_fuji_width)) {
        return {width->u32(), get_u32_or(directories, tag_fuji_height, 0)};
    }
    std::pair<std::uint32_t, std::uint32_t> largest;
    for (const auto& linked : directories) {
        const std::uint32_t width = linked.directory.u32_or(tag_width, 0);
        const std::uint32_t height = linked.directory.u32_or(tag_height, 0);
        if (std::uint64_t{width} * height > std::uint64_t{largest.first} * largest.second) largest = {width, height};
    }
    return largest;
}

}  // namespace quillfaren
