#include "sample_photos/detail/tiff_writing.h"

#include <cmath>
#include <cstring>

namespace sample_photos {
namespace {

/// Whatever follows begins at an even offset.
void append_padded(Bytes& bytes, const Bytes& more) {
    const std::size_t old_size = bytes.size();
    bytes.resize(old_size + more.size() + more.size() % 2);
    if (!more.empty()) std::memcpy(&bytes[old_size], more.data(), more.size());
}

/// Times below a second are written as 1/n, as cameras do.
void append_rational(Bytes& bytes, double value, bool big_endian) {
    const double inverse = std::round(1.0 / value);
    const bool is_fraction = value > 0.0 && value < 0.5 && std::abs(value * inverse - 1.0) < 1e-9;
    append_number(bytes, is_fraction ? 1 : std::llround(value * 1e6), 4, big_endian);
    append_number(bytes, is_fraction ? std::llround(inverse) : 1'000'000, 4, big_endian);
}

}  // namespace

void append_number(Bytes& bytes, std::int64_t number, int size, bool big_endian) {
    for (int i = 0; i < size; ++i)
        bytes.push_back(static_cast<std::byte>(number >> 8 * (big_endian ? size - 1 - i : i)));
}

void Directory::set(std::span<const Tag> tags) {
    for (const auto& [number, type, values] : tags) {
        Entry& entry = entries_[number] = {type, values.size(), {}};
        for (const double value : values) {
            if (type == RATIONAL || type == SRATIONAL) {
                append_rational(entry.value, value, big_endian_);
            } else {
                append_number(entry.value, std::llround(value), type == LONG ? 4 : type == SHORT ? 2 : 1, big_endian_);
            }
        }
        if (values.empty()) entries_.erase(number);
    }
}

void Directory::set_text(std::uint16_t tag, const std::string& text) {
    if (!text.empty()) set(tag, ASCII, std::span(text.c_str(), text.size() + 1));
}

void Directory::set_bytes(std::uint16_t tag, const Bytes& bytes) { entries_[tag] = {UNDEFINED, bytes.size(), bytes}; }

Bytes Directory::encode(std::size_t offset) const {
    Bytes head;
    Bytes tail;
    const auto append = [&](std::size_t number, int size) {
        append_number(head, static_cast<std::int64_t>(number), size, big_endian_);
    };
    const std::size_t tail_offset = offset + 2 + 12 * entries_.size() + 4;
    append(entries_.size(), 2);
    for (const auto& [tag, entry] : entries_) {
        append(tag, 2);
        append(entry.type, 2);
        append(entry.count, 4);
        if (entry.value.size() <= 4) {
            Bytes field = entry.value;
            field.resize(4);
            append_padded(head, field);
        } else {
            append(tail_offset + tail.size(), 4);
            append_padded(tail, entry.value);
        }
    }
    append(0, 4);
    append_padded(head, tail);
    return head;
}

Bytes Directory::encode_with_header() const {
    Bytes bytes(2, static_cast<std::byte>(big_endian_ ? 'M' : 'I'));
    append_number(bytes, 42, 2, big_endian_);
    append_number(bytes, 8, 4, big_endian_);
    append_padded(bytes, encode(8));
    return bytes;
}

Directory describe_image(int width, int height, const ShotInfo& shot, bool big_endian) {
    Directory main(big_endian);
    main.set(254, LONG, 0);
    main.set(256, LONG, width);
    main.set(257, LONG, height);
    main.set_text(270, shot.description);
    main.set_text(271, shot.make);
    main.set_text(272, shot.model);
    main.set(274, SHORT, shot.orientation);
    main.set(284, SHORT, 1);
    main.set_text(306, shot.date_time);
    main.set_text(315, shot.artist);
    return main;
}

void describe_filters(const FilterPattern& filters, Directory& main) {
    main.set(33421, SHORT, std::array{filters.height, filters.width});
    main.set(33422, BYTE, std::span(filters.colors).first(static_cast<std::size_t>(filters.width * filters.height)));
}

Directory describe_shot(const ShotInfo& shot, bool big_endian) {
    Directory exif(big_endian);
    const auto set_known = [&](std::uint16_t tag, FieldType type, double value) {
        if (value > 0.0) exif.set(tag, type, value);
    };
    set_known(33434, RATIONAL, shot.exposure_s);
    set_known(33437, RATIONAL, shot.f_number);
    set_known(34855, SHORT, shot.iso);
    exif.set_text(36867, shot.date_time);
    exif.set_text(36868, shot.date_time);
    set_known(37386, RATIONAL, shot.focal_length_mm);
    if (shot.lens_specification[0] > 0.0) exif.set(42034, RATIONAL, shot.lens_specification);
    exif.set_text(42036, shot.lens);
    return exif;
}

Bytes encode_file(Directory main, const Directory& exif, std::span<const Bytes> pieces, bool are_tiles) {
    const auto encode_main = [&](std::size_t exif_offset, std::size_t next_offset) {
        std::vector<std::size_t> offsets;
        std::vector<std::size_t> sizes;
        for (const Bytes& piece : pieces) {
            offsets.push_back(next_offset);
            sizes.push_back(piece.size());
            next_offset += piece.size() + piece.size() % 2;
        }
        main.set(are_tiles ? 324 : 273, LONG, offsets);
        main.set(are_tiles ? 325 : 279, LONG, sizes);
        main.set(34665, LONG, static_cast<double>(exif_offset));
        return main.encode_with_header();
    };
    // The size of a directory does not depend on the offsets in it.
    const std::size_t exif_offset = encode_main(0, 0).size();
    const Bytes encoded_exif = exif.encode(exif_offset);
    const std::size_t data_offset = (exif_offset + encoded_exif.size() + 15) & ~std::size_t{15};

    Bytes file = encode_main(exif_offset, data_offset);
    append_padded(file, encoded_exif);
    file.resize(data_offset);
    for (const Bytes& piece : pieces) append_padded(file, piece);
    return file;
}

}  // namespace sample_photos
