#include "sample_photos/DngFile.h"

#include <turbojpeg.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <iterator>
#include <memory>
#include <span>
#include <variant>

namespace sample_photos {
namespace {

using vantrel::Error;
using vantrel::Result;
using Bytes = std::vector<std::byte>;

void append_bytes(Bytes& bytes, const void* first, std::size_t size) {
    const std::size_t old_size = bytes.size();
    bytes.resize(old_size + size);
    if (size > 0) std::memcpy(bytes.data() + old_size, first, size);
}
void append_bytes(Bytes& bytes, const Bytes& more) { append_bytes(bytes, more.data(), more.size()); }

/// The files are little-endian, as x86-64 is.
template <typename T>
void append(Bytes& bytes, T value) {
    append_bytes(bytes, &value, sizeof value);
}

enum FieldType : std::uint16_t { BYTE = 1, ASCII = 2, SHORT = 3, LONG = 4, RATIONAL = 5, SRATIONAL = 10 };

/// One TIFF directory: entries with their values, in ascending order of tags.
class Directory {
public:
    void add(std::uint16_t tag, FieldType type, std::span<const std::int64_t> values) {
        Entry entry{tag, type, static_cast<std::uint32_t>(values.size()), {}};
        for (const auto value : values) {
            if (type == BYTE) append(entry.value, static_cast<std::uint8_t>(value));
            if (type == SHORT) append(entry.value, static_cast<std::uint16_t>(value));
            if (type == LONG) append(entry.value, static_cast<std::uint32_t>(value));
        }
        entries_.push_back(std::move(entry));
    }
    void add(std::uint16_t tag, FieldType type, std::initializer_list<std::int64_t> values) {
        add(tag, type, std::span{values.begin(), values.size()});
    }

    void add_text(std::uint16_t tag, const std::string& text) {
        if (text.empty()) return;
        Entry entry{tag, ASCII, static_cast<std::uint32_t>(text.size() + 1), Bytes(text.size() + 1)};
        std::memcpy(entry.value.data(), text.data(), text.size());
        entries_.push_back(std::move(entry));
    }

    /// Times below a second are written as 1/n, as cameras do.
    void add_rationals(std::uint16_t tag, FieldType type, std::span<const double> values) {
        Entry entry{tag, type, static_cast<std::uint32_t>(values.size()), {}};
        for (const double value : values) {
            const double inverse = std::round(1.0 / value);
            const bool fraction = value > 0.0 && value < 0.5 && std::abs(value * inverse - 1.0) < 1e-9;
            append(entry.value, fraction ? std::int32_t{1} : static_cast<std::int32_t>(std::lround(value * 1e6)));
            append(entry.value, fraction ? static_cast<std::int32_t>(inverse) : std::int32_t{1'000'000});
        }
        entries_.push_back(std::move(entry));
    }

    /// The directory as it stands at `offset` of the file, its longer values behind it.
    Bytes encode(std::uint32_t offset) const {
        Bytes head;
        Bytes tail;
        const auto tail_offset = static_cast<std::uint32_t>(offset + 2 + 12 * entries_.size() + 4);
        append(head, static_cast<std::uint16_t>(entries_.size()));
        for (const auto& entry : entries_) {
            append(head, entry.tag);
            append(head, static_cast<std::uint16_t>(entry.type));
            append(head, entry.count);
            if (entry.value.size() <= 4) {
                Bytes field = entry.value;
                field.resize(4);
                append_bytes(head, field);
            } else {
                append(head, static_cast<std::uint32_t>(tail_offset + tail.size()));
                append_bytes(tail, entry.value);
                tail.resize((tail.size() + 1) & ~std::size_t{1});
            }
        }
        append(head, std::uint32_t{0});
        append_bytes(head, tail);
        return head;
    }

private:
    struct Entry {
        std::uint16_t tag;
        FieldType type;
        std::uint32_t count;
        Bytes value;
    };
    std::vector<Entry> entries_;
};

/// A rectangle of the sensor that is stored as one piece; samples beyond the sensor repeat its edge.
struct Piece {
    int left;
    int top;
    int width;
    int height;
};

std::vector<Piece> split_into_pieces(const DngFile& file) {
    std::vector<Piece> pieces;
    if (file.tile_size > 0) {
        for (int top = 0; top < file.height; top += file.tile_size) {
            for (int left = 0; left < file.width; left += file.tile_size) {
                pieces.push_back({left, top, file.tile_size, file.tile_size});
            }
        }
        return pieces;
    }
    const int rows = file.rows_per_strip > 0 ? file.rows_per_strip : file.height;
    for (int top = 0; top < file.height; top += rows) {
        pieces.push_back({0, top, file.width, std::min(rows, file.height - top)});
    }
    return pieces;
}

std::vector<std::uint16_t> cut_out(const DngFile& file, const Piece& piece) {
    std::vector<std::uint16_t> samples;
    samples.reserve(static_cast<std::size_t>(piece.width) * static_cast<std::size_t>(piece.height * file.channels));
    for (int y = 0; y < piece.height; ++y) {
        const auto row = static_cast<std::size_t>(std::min(piece.top + y, file.height - 1) * file.width);
        for (int x = 0; x < piece.width; ++x) {
            const auto pixel = row + static_cast<std::size_t>(std::min(piece.left + x, file.width - 1));
            const auto* first = file.samples.data() + pixel * static_cast<std::size_t>(file.channels);
            samples.insert(samples.end(), first, first + file.channels);
        }
    }
    return samples;
}

/// 8 and 16 bits as they are; other depths packed from the highest bit, each row beginning with a whole byte.
Bytes pack(const std::vector<std::uint16_t>& samples, int samples_per_row, int bits) {
    Bytes bytes;
    bytes.reserve(samples.size() * static_cast<std::size_t>(bits) / 8 + 1);
    if (bits == 16) {
        bytes.resize(samples.size() * 2);
        std::memcpy(bytes.data(), samples.data(), bytes.size());
        return bytes;
    }
    for (std::size_t row = 0; row < samples.size(); row += static_cast<std::size_t>(samples_per_row)) {
        std::uint32_t pending = 0;
        int pending_bits = 0;
        for (int i = 0; i < samples_per_row; ++i) {
            pending = (pending << bits) | samples[row + static_cast<std::size_t>(i)];
            for (pending_bits += bits; pending_bits >= 8; pending_bits -= 8) {
                bytes.push_back(static_cast<std::byte>(pending >> (pending_bits - 8)));
            }
        }
        if (pending_bits > 0) bytes.push_back(static_cast<std::byte>(pending << (8 - pending_bits)));
    }
    return bytes;
}

Result<Bytes> compress(const std::vector<std::uint16_t>& samples, int width, int height, const DngFile& file) {
    // The JPEG may have other proportions than the piece, as long as the samples follow each other in the same order.
    // Two sensor rows in one put a sample of the same colour above each one, and that predicts it best.
    if (file.channels == 1 && height % 2 == 0) {
        width *= 2;
        height /= 2;
    }
    const std::unique_ptr<void, void (*)(void*)> jpeg{tj3Init(TJINIT_COMPRESS), tj3Destroy};
    const std::pair<int, int> parameters[] = {
        {TJPARAM_LOSSLESS, 1},
        {TJPARAM_LOSSLESSPSV, 2},
        {TJPARAM_PRECISION, file.bits},
        {TJPARAM_SUBSAMP, file.channels == 1 ? TJSAMP_GRAY : TJSAMP_444},
    };
    for (const auto& [name, value] : parameters) tj3Set(jpeg.get(), name, value);

    unsigned char* data = nullptr;
    std::size_t size = 0;
    int failed = 0;
    const int format = file.channels == 1 ? TJPF_GRAY : TJPF_RGB;
    if (file.bits <= 8) {
        const std::vector<unsigned char> narrow(samples.begin(), samples.end());
        failed = tj3Compress8(jpeg.get(), narrow.data(), width, 0, height, format, &data, &size);
    } else if (file.bits <= 12) {
        const std::vector<short> narrow(samples.begin(), samples.end());
        failed = tj3Compress12(jpeg.get(), narrow.data(), width, 0, height, format, &data, &size);
    } else {
        failed = tj3Compress16(jpeg.get(), samples.data(), width, 0, height, format, &data, &size);
    }
    const std::unique_ptr<unsigned char, void (*)(void*)> owner{data, tj3Free};
    if (failed != 0) {
        return Error{.context = "sample_photos",
                     .message = "The raw data cannot be compressed.",
                     .code = failed,
                     .reason = tj3GetErrorStr(jpeg.get())};
    }
    return Bytes(reinterpret_cast<std::byte*>(data), reinterpret_cast<std::byte*>(data + size));
}

Bytes encode_exif(const ShotInfo& shot, std::uint32_t offset) {
    Directory exif;
    const auto add = [&](std::uint16_t tag, double value) {
        if (value > 0.0) exif.add_rationals(tag, RATIONAL, std::span{&value, 1});
    };
    add(33434, shot.exposure_s);
    add(33437, shot.f_number);
    if (shot.iso > 0) exif.add(34855, SHORT, {shot.iso});
    exif.add_text(36867, shot.date_time);
    exif.add_text(36868, shot.date_time);
    add(37386, shot.focal_length_mm);
    if (shot.lens_specification[0] > 0.0) exif.add_rationals(42034, RATIONAL, shot.lens_specification);
    exif.add_text(42036, shot.lens);
    return exif.encode(offset);
}

}  // namespace

FilterPattern FilterPattern::bayer(const char* cell) {
    FilterPattern pattern;
    for (std::size_t i = 0; i < 4; ++i) pattern.colors[i] = cell[i] == 'R' ? 0 : cell[i] == 'G' ? 1 : 2;
    return pattern;
}

FilterPattern FilterPattern::xtrans(int offset_x, int offset_y) {
    static constexpr const char* rows[6] = {"GBRGRB", "RGGBGG", "BGGRGG", "GRBGBR", "BGGRGG", "RGGBGG"};
    FilterPattern pattern{6, 6, {}};
    for (int y = 0; y < 6; ++y) {
        for (int x = 0; x < 6; ++x) {
            const char color = rows[(y + offset_y) % 6][(x + offset_x) % 6];
            pattern.colors[static_cast<std::size_t>(y * 6 + x)] = color == 'R' ? 0 : color == 'G' ? 1 : 2;
        }
    }
    return pattern;
}

Result<Bytes> DngFile::encode() const {
    const auto pieces = split_into_pieces(*this);
    std::vector<Bytes> data;
    for (const auto& piece : pieces) {
        const auto cut = cut_out(*this, piece);
        if (compression == Compression::none) {
            data.push_back(pack(cut, piece.width * channels, bits));
            continue;
        }
        auto compressed = compress(cut, piece.width, piece.height, *this);
        if (!compressed) return compressed.error();
        data.push_back(*std::move(compressed));
    }

    const auto describe = [&](std::uint32_t exif_offset, std::uint32_t data_offset) {
        std::vector<std::int64_t> offsets;
        std::vector<std::int64_t> sizes;
        std::int64_t next = data_offset;
        for (const auto& piece : data) {
            offsets.push_back(next);
            sizes.push_back(static_cast<std::int64_t>(piece.size()));
            next += static_cast<std::int64_t>((piece.size() + 1) & ~std::size_t{1});
        }
        const auto [top, left, bottom, right] =
            active_area == std::array<int, 4>{} ? std::array{0, 0, height, width} : active_area;
        const bool tiled = tile_size > 0;
        const bool has_filters = channels == 1 && filters.width > 0;

        Directory main;
        main.add(254, LONG, {0});
        main.add(256, LONG, {width});
        main.add(257, LONG, {height});
        main.add(258, SHORT, std::vector<std::int64_t>(static_cast<std::size_t>(channels), bits));
        main.add(259, SHORT, {compression == Compression::none ? 1 : 7});
        main.add(262, SHORT, {has_filters ? 32803 : 34892});
        main.add_text(270, shot.description);
        main.add_text(271, shot.make);
        main.add_text(272, shot.model);
        if (!tiled) main.add(273, LONG, offsets);
        main.add(274, SHORT, {shot.orientation});
        main.add(277, SHORT, {channels});
        if (!tiled) main.add(278, LONG, {rows_per_strip > 0 ? rows_per_strip : height});
        if (!tiled) main.add(279, LONG, sizes);
        main.add(284, SHORT, {1});
        main.add_text(306, shot.date_time);
        main.add_text(315, shot.artist);
        if (tiled) main.add(322, LONG, {tile_size});
        if (tiled) main.add(323, LONG, {tile_size});
        if (tiled) main.add(324, LONG, offsets);
        if (tiled) main.add(325, LONG, sizes);
        if (has_filters) {
            main.add(33421, SHORT, {filters.height, filters.width});
            const auto cell_size = static_cast<std::size_t>(filters.width * filters.height);
            main.add(33422, BYTE,
                     std::vector<std::int64_t>(filters.colors.begin(),
                                               filters.colors.begin() + static_cast<std::ptrdiff_t>(cell_size)));
        }
        main.add(34665, LONG, {exif_offset});
        main.add(50706, BYTE, {1, 4, 0, 0});
        main.add(50707, BYTE, {1, 1, 0, 0});
        main.add_text(50708, shot.model);
        if (filter_layout != 1) main.add(50711, SHORT, {filter_layout});
        if (has_filters) {
            main.add(50713, SHORT, {2, 2});
            main.add(50714, SHORT, std::vector<std::int64_t>(black_levels.begin(), black_levels.end()));
        } else {
            main.add(50714, SHORT, std::vector<std::int64_t>(static_cast<std::size_t>(channels), black_levels[0]));
        }
        main.add(50717, LONG, std::vector<std::int64_t>(static_cast<std::size_t>(channels), white_level));
        if (illuminant_1 != 0) main.add_rationals(50721, SRATIONAL, color_matrix_1);
        if (illuminant_2 != 0) main.add_rationals(50722, SRATIONAL, color_matrix_2);
        main.add_rationals(50728, RATIONAL, as_shot_neutral);
        if (illuminant_1 != 0) main.add(50778, SHORT, {illuminant_1});
        if (illuminant_2 != 0) main.add(50779, SHORT, {illuminant_2});
        main.add(50829, LONG, {top, left, bottom, right});
        return main.encode(8);
    };

    // The size of a directory does not depend on the offsets in it.
    const auto exif_offset = static_cast<std::uint32_t>(8 + describe(0, 0).size());
    const Bytes exif = encode_exif(shot, exif_offset);
    const auto data_offset = static_cast<std::uint32_t>((exif_offset + exif.size() + 15) & ~std::size_t{15});

    Bytes file{std::byte{'I'}, std::byte{'I'}, std::byte{42}, std::byte{0}};
    append(file, std::uint32_t{8});
    const Bytes main = describe(exif_offset, data_offset);
    append_bytes(file, main);
    append_bytes(file, exif);
    file.resize(data_offset);
    for (const auto& piece : data) {
        append_bytes(file, piece);
        file.resize((file.size() + 1) & ~std::size_t{1});
    }
    return file;
}

}  // namespace sample_photos
