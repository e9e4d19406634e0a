#pragma once

#include <map>
#include <ranges>
#include <span>
#include <string_view>

#include "sample_photos/DngFile.h"

namespace sample_photos {

using Bytes = std::vector<std::byte>;

/// One TIFF directory.
class Directory {
public:
    explicit Directory(bool big_endian) : big_endian_(big_endian) {}

    void set(std::span<const Tag> tags);
    void set(std::uint16_t tag, FieldType type, double value) { set(tag, type, std::array{value}); }
    void set(std::uint16_t tag, FieldType type, const std::ranges::range auto& values) {
        set(std::array{Tag{tag, type, {values.begin(), values.end()}}});
    }
    /// An empty text is left out.
    void set_text(std::uint16_t tag, const std::string& text);
    void set_bytes(std::uint16_t tag, const Bytes& bytes);

    /// The directory as it stands at `offset` of the file, its longer values behind it.
    Bytes encode(std::size_t offset) const;
    /// A TIFF header with the directory behind it.
    Bytes encode_with_header() const;

private:
    struct Entry {
        FieldType type;
        std::size_t count;
        Bytes value;
    };

    bool big_endian_;
    std::map<std::uint16_t, Entry> entries_;
};

/// The lowest `size` bytes of a number.
void append_number(Bytes& bytes, std::int64_t number, int size, bool big_endian);

/// The tags that the main directory of every raw file has.
Directory describe_image(int width, int height, const ShotInfo& shot, bool big_endian);
void describe_filters(const FilterPattern& filters, Directory& main);
/// The EXIF directory.
Directory describe_shot(const ShotInfo& shot, bool big_endian);

/// A whole file: both directories, then the strips or tiles.
Bytes encode_file(Directory main, const Directory& exif, std::span<const Bytes> pieces, bool are_tiles);

}  // namespace sample_photos
