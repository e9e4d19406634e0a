#include "vantrel/rawspeed/detail/vc5_decompression.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "sample_photos/DngFile.h"
#include "vantrel/datasource/read_raw_header.h"
#include "vantrel/rawspeed/RawParser.h"
#include "vantrel/rawspeed/detail/vc5_codes.h"

namespace rawspeed {
namespace {

using testing::HasSubstr;
using Bytes = std::vector<std::byte>;
using Samples = std::vector<std::uint16_t>;

/// Channels of 35 × 19 pixels are halved, then those of 18 × 10, then those of 9 × 5: odd sizes and even ones.
constexpr Point size{70, 38};

// ---- A small encoder ---------------------------------------------------------------------------------------------

using Row = std::vector<double>;
using Picture = std::vector<Row>;

struct Halves {
    Picture sums, differences;
};

/// Splits each row into the sums and the differences of its pairs. The slope that the sums around a pair suggest is
/// subtracted from its difference.
Halves split_rows(const Picture& picture) {
    Halves halves;
    for (Row row : picture) {
        if (row.size() % 2 == 1) row.push_back(row.back());
        Row sums, differences;
        for (std::size_t i = 0; i < row.size(); i += 2) sums.push_back(row[i] + row[i + 1]);
        const std::size_t last = sums.size() - 1;
        for (std::size_t i = 0; i <= last; ++i) {
            const double slope = i == 0      ? 3 * sums[0] - 4 * sums[1] + sums[2]
                                 : i == last ? 4 * sums[last - 1] - 3 * sums[last] - sums[last - 2]
                                             : sums[i - 1] - sums[i + 1];
            differences.push_back(row[2 * i] - row[2 * i + 1] - slope / 8);
        }
        halves.sums.push_back(sums);
        halves.differences.push_back(differences);
    }
    return halves;
}

Picture transposed(const Picture& picture) {
    Picture turned(picture[0].size(), Row(picture.size()));
    for (std::size_t y = 0; y < picture.size(); ++y) {
        for (std::size_t x = 0; x < picture[y].size(); ++x) turned[x][y] = picture[y][x];
    }
    return turned;
}

Halves split_columns(const Picture& picture) {
    const auto [sums, differences] = split_rows(transposed(picture));
    return {transposed(sums), transposed(differences)};
}

class BitWriter {
public:
    Bytes bytes;

    void add(std::uint32_t bits, int count) {
        while (count-- > 0) {
            if (used_bits_ == 0) bytes.push_back({});
            used_bits_ = (used_bits_ + 1) % 8;
            if (bits >> count & 1) bytes.back() |= std::byte{1} << (8 - used_bits_) % 8;
        }
    }
    void fill_word() {
        used_bits_ = 0;
        while (bytes.size() % 4 != 0) bytes.push_back({});
    }
    void add_code(int run, int magnitude) {
        std::uint32_t code = 0;
        for (const auto& entry : vc5_codes) {
            if (entry.run == run && entry.magnitude == magnitude) add(code >> (26 - entry.length), entry.length);
            code += 1U << (26 - entry.length);
        }
    }

private:
    int used_bits_ = 0;
};

/// A segment's number and value.
struct Segment {
    int number;
    int value;

    Bytes encode() const {
        BitWriter writer;
        writer.add(static_cast<std::uint32_t>(number), 16);
        writer.add(static_cast<std::uint32_t>(value), 16);
        return writer.bytes;
    }
};

/// Magnitudes stand for values that lie further and further apart.
double value_of(int magnitude) { return magnitude + std::floor(768 * std::pow(magnitude / 255.0, 3)); }

Bytes encode_details(const Picture& details, int quantization) {
    BitWriter writer;
    int zeros = 0;
    const auto add_zeros = [&] {
        for (const int run : {320, 180, 100, 60, 32, 20, 12, 1}) {
            for (; zeros >= run; zeros -= run) writer.add_code(run, 0);
        }
    };
    for (const Row& row : details) {
        for (const double detail : row) {
            const double target = std::abs(detail) / quantization;
            int magnitude = 0;
            while (magnitude < 255 && value_of(magnitude + 1) - target < target - value_of(magnitude)) ++magnitude;
            if (magnitude == 0) {
                ++zeros;
                continue;
            }
            add_zeros();
            writer.add_code(1, magnitude);
            writer.add(detail < 0, 1);
        }
    }
    add_zeros();
    writer.add(0x3114BA3, 26);
    writer.fill_word();
    return writer.bytes;
}

Bytes encode_smallest(const Picture& picture, int bits) {
    BitWriter writer;
    for (const Row& row : picture) {
        for (const double value : row) writer.add(static_cast<std::uint32_t>(std::lround(value)), bits);
    }
    writer.fill_word();
    return writer.bytes;
}

void append(Bytes& bytes, const Bytes& more) { bytes.insert(bytes.end(), more.begin(), more.end()); }

/// Mean green, red, blue, and difference of the greens, with 12 bits.
using Channels = std::array<Picture, 4>;

/// The last channel comes first. `first_segments` stand before all others.
Bytes encode(const Channels& channels, const std::vector<Segment>& first_segments = {}) {
    constexpr int quantizations[] = {1, 1, 2, 1, 2, 3, 2, 2, 4};
    Bytes stream{std::byte{'V'}, std::byte{'C'}, std::byte{'-'}, std::byte{'5'}};
    for (const Segment& segment : first_segments) append(stream, segment.encode());
    for (const Segment& segment : {Segment{20, size.x}, {21, size.y}, {12, 4}, {109, 0x2800}, {35, 14}}) {
        append(stream, segment.encode());
    }
    const auto add_band = [&](const Bytes& band) {
        append(stream, Segment{0x6000, static_cast<int>(band.size() / 4)}.encode());
        append(stream, band);
    };
    for (int channel = 3; channel >= 0; --channel) {
        Picture picture = channels[static_cast<std::size_t>(channel)];
        std::vector<Picture> details;
        for (int level = 1; level <= 3; ++level) {
            // From the second level on, pictures are stored with a quarter of their range.
            for (Row& row : picture) {
                for (double& value : row) value /= level == 1 ? 1 : 4;
            }
            const auto [sums, across] = split_rows(picture);
            const auto [smaller, down] = split_columns(sums);
            const auto [only_across, both] = split_columns(across);
            details.insert(details.begin(), {only_across, down, both});
            picture = smaller;
        }
        append(stream, Segment{62, channel}.encode());
        append(stream, Segment{48, 0}.encode());
        add_band(encode_smallest(picture, 14));
        for (std::size_t i = 0; i < details.size(); ++i) {
            append(stream, Segment{53, quantizations[i]}.encode());
            add_band(encode_details(details[i], quantizations[i]));
        }
    }
    return stream;
}

// ------------------------------------------------------------------------------------------------------------------

/// Slopes with some grain and hard edges.
Channels make_channels() {
    std::mt19937 random(1);
    Channels channels;
    for (std::size_t c = 0; c < channels.size(); ++c) {
        for (int y = 0; y < size.y / 2; ++y) {
            Row& row = channels[c].emplace_back();
            for (int x = 0; x < size.x / 2; ++x) {
                const int grain = static_cast<int>(random() % 30);
                const int step = x < 10 || x > 21 ? 0 : y < 8 ? 400 : -400;
                row.push_back(c == 0 ? 1000 + 20 * x + 9 * y + grain + step
                                     : 2048 + grain * static_cast<int>(c) - 3 * y);
            }
        }
    }
    return channels;
}

/// What a site of the mosaic holds before the curve, computed from the channels.
double value_at(const Channels& channels, int x, int y, const char* filters) {
    const auto at = [&](std::size_t c) {
        return channels[c][static_cast<std::size_t>(y / 2)][static_cast<std::size_t>(x / 2)];
    };
    const char filter = filters[y % 2 * 2 + x % 2];
    if (filter == 'R') return at(0) + 2 * (at(1) - 2048);
    if (filter == 'B') return at(0) + 2 * (at(2) - 2048);
    return at(0) + (y % 2 == 0 ? 1 : -1) * (at(3) - 2048);
}

double linear(double value, int bits) {
    return (std::pow(113, std::clamp(value / 4095, 0.0, 1.0)) - 1) / 112 * ((1 << bits) - 1);
}

/// A DNG file as the cameras write it. It also has a strip of zeros, which nobody reads.
Bytes encode_gpr(const Bytes& stream, const char* filters, int white_level) {
    sample_photos::DngFile file;
    file.width = size.x;
    file.height = size.y;
    file.samples.resize(static_cast<std::size_t>(size.x * size.y));
    file.filters = sample_photos::FilterPattern::bayer(filters);
    file.white_level = white_level;
    file.color_matrix_1 = {1, 0, 0, 0, 1, 0, 0, 0, 1};
    file.illuminant_1 = 21;
    file.shot.make = "Test";
    file.shot.model = "Camera";
    Bytes bytes;
    for (int round = 0; round < 2; ++round) {
        using enum sample_photos::FieldType;
        file.other_tags = {{259, SHORT, {9}},
                           {322, LONG, {size.x}},
                           {323, LONG, {size.y}},
                           {324, LONG, {static_cast<double>(bytes.size())}},
                           {325, LONG, {static_cast<double>(stream.size())}}};
        bytes = *file.encode();
    }
    append(bytes, stream);
    return bytes;
}

RawImage decode(const Bytes& file) {
    const auto decoder = RawParser(file, vantrel::ds::read_raw_header).getDecoder();
    decoder->checkSupport(nullptr);
    decoder->decodeMetaData();
    return decoder->decodeRaw();
}

TEST(Vc5, gives_back_the_mosaic_of_a_dng) {
    const Channels channels = make_channels();
    for (const auto& [filters, white_level] : {std::pair{"RGGB", 16383}, {"GBRG", 4095}}) {
        const RawImage image = decode(encode_gpr(encode(channels), filters, white_level));
        ASSERT_EQ(image->uncropped_size, size);
        int wrong = 0;
        for (int i = 0; i < size.x * size.y; ++i) {
            const double value = value_at(channels, i % size.x, i / size.x, filters);
            const int bits = white_level == 16383 ? 14 : 12;
            const int sample = image->samples.data()[i];
            constexpr double tolerance = 12;
            wrong += sample < linear(value - tolerance, bits) - 1 || sample > linear(value + tolerance, bits);
        }
        EXPECT_EQ(wrong, 0) << filters;
    }
}

Samples decompress(const Bytes& stream) {
    Samples samples(static_cast<std::size_t>(size.x * size.y));
    decompress_vc5(stream, {.size = size}, samples);
    return samples;
}

TEST(Vc5, passes_over_what_is_optional) {
    const Channels channels = make_channels();
    const auto optional = [](int number) { return 0x10000 - number; };
    EXPECT_EQ(decompress(encode(channels,
                                {{optional(5), 1}, {0x2001, 9}, {optional(0x4004), 1}, {1, 2}, {0x6100, 1}, {3, 4}})),
              decompress(encode(channels)));
}

TEST(Vc5, says_why_a_stream_cannot_be_read) {
    const Channels channels = make_channels();
    const Bytes sound = encode(channels);
    Bytes cut = sound;
    cut.resize(cut.size() - 4);
    Bytes early_end = sound;
    // Zeros take the place of the last band's end.
    std::fill(early_end.end() - 8, early_end.end(), std::byte{});
    const struct {
        Bytes stream;
        const char* reason;
    } cases[] = {
        {{}, "no VC-5 stream"},
        {cut, "ends too early"},
        {early_end, "cannot be read"},
        {encode(channels, {{20, size.x + 2}}), "another kind of picture"},
        {encode(channels, {{5, 1}}), "parameter is unknown"},
        {encode(channels, {{0x4001, 0}}), "part of the stream is unknown"},
        {encode(channels, {{0x6200, 0}}), "part of the stream is unknown"},
        {encode(channels, {{62, 4}, {0x6000, 1}, {0, 0}}), "too many bands"},
        {encode(channels, {{62, 3}, {0x6000, 1}, {0, 0}}), "comes again"},
        {encode(channels, {{48, 1}, {0x6000, 1}, {0, 0}}), "unknown range"},
    };
    for (const auto& c : cases) {
        EXPECT_THAT([&] { decompress(c.stream); }, testing::ThrowsMessage<RawDecoderException>(HasSubstr(c.reason)));
    }
}

/// Run it with --gtest_repeat: each round alters the file in another way.
TEST(Vc5, survives_damaged_files) {
    static std::mt19937 random(1);
    const Bytes stream = encode(make_channels());
    const Bytes sound = encode_gpr(stream, "RGGB", 16383);
    for (int round = 0; round < 500; ++round) {
        Bytes altered = sound;
        const bool is_header = round % 4 == 0;
        for (auto i = random() % 4 + 1; i > 0; --i) {
            const std::size_t at = is_header ? random() % 500 : sound.size() - 1 - random() % stream.size();
            altered[at] = static_cast<std::byte>(random() % 3 == 0 ? 0 : random());
        }
        if (round % 5 == 0) altered.resize(altered.size() - random() % stream.size());
        try {
            decode(altered);
        } catch (const RawspeedException&) {
        }
    }
}

}  // namespace
}  // namespace rawspeed
