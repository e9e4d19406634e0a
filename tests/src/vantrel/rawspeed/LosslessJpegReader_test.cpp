#include "vantrel/rawspeed/detail/LosslessJpegReader.h"

#include <gtest/gtest.h>
#include <turbojpeg.h>

#include <algorithm>
#include <memory>
#include <random>

namespace rawspeed {
namespace {

constexpr int width = 61;
constexpr int height = 37;

struct Encoding {
    int predictor;
    int bits;
    int components;
};

/// Smooth with some jumps over the whole range, so that differences of all lengths occur.
std::vector<std::uint16_t> make_samples(const Encoding& encoding) {
    std::mt19937 random(1);
    std::vector<std::uint16_t> samples(static_cast<std::size_t>(width * height * encoding.components));
    const int highest = (1 << encoding.bits) - 1;
    int value = highest / 3;
    for (auto& sample : samples) {
        const int step = static_cast<int>(random() % 7) - 3;
        value = random() % 20 == 0 ? static_cast<int>(random()) & highest : std::clamp(value + step, 0, highest);
        sample = static_cast<std::uint16_t>(value);
    }
    return samples;
}

std::vector<std::byte> encode(const std::vector<std::uint16_t>& samples, const Encoding& encoding) {
    const std::unique_ptr<void, void (*)(void*)> codec{tj3Init(TJINIT_COMPRESS), tj3Destroy};
    const bool is_grey = encoding.components == 1;
    tj3Set(codec.get(), TJPARAM_LOSSLESS, 1);
    tj3Set(codec.get(), TJPARAM_LOSSLESSPSV, encoding.predictor);
    tj3Set(codec.get(), TJPARAM_PRECISION, encoding.bits);
    tj3Set(codec.get(), TJPARAM_COLORSPACE, is_grey ? TJCS_GRAY : TJCS_RGB);
    tj3Set(codec.get(), TJPARAM_SUBSAMP, is_grey ? TJSAMP_GRAY : TJSAMP_444);
    const int format = is_grey ? TJPF_GRAY : TJPF_RGB;
    unsigned char* data = nullptr;
    std::size_t size = 0;
    if (encoding.bits <= 8) {
        const std::vector<unsigned char> narrow(samples.begin(), samples.end());
        EXPECT_EQ(tj3Compress8(codec.get(), narrow.data(), width, 0, height, format, &data, &size), 0);
    } else if (encoding.bits <= 12) {
        const std::vector<short> narrow(samples.begin(), samples.end());
        EXPECT_EQ(tj3Compress12(codec.get(), narrow.data(), width, 0, height, format, &data, &size), 0);
    } else {
        EXPECT_EQ(tj3Compress16(codec.get(), samples.data(), width, 0, height, format, &data, &size), 0);
    }
    const auto* first = reinterpret_cast<const std::byte*>(data);
    std::vector<std::byte> jpeg(first, first + size);
    tj3Free(data);
    return jpeg;
}

/// All samples up to the first row that can't be read.
std::vector<std::uint16_t> read(std::span<const std::byte> jpeg) {
    std::vector<std::uint16_t> samples;
    auto reader = LosslessJpegReader::open(jpeg);
    if (!reader) return samples;
    for (auto row = reader->read_row(); !row.empty(); row = reader->read_row()) {
        samples.insert(samples.end(), row.begin(), row.end());
    }
    return samples;
}

TEST(LosslessJpegReader, gives_back_every_sample) {
    for (int predictor = 1; predictor <= 7; ++predictor) {
        for (const int bits : {2, 8, 10, 12, 14, 16}) {
            for (const int components : {1, 3}) {
                const Encoding encoding{predictor, bits, components};
                const auto samples = make_samples(encoding);
                EXPECT_EQ(read(encode(samples, encoding)), samples)
                    << "predictor " << predictor << ", " << bits << " bits, " << components << " components";
            }
        }
    }
}

TEST(LosslessJpegReader, survives_damaged_files) {
    const Encoding encoding{1, 14, 1};
    const auto samples = make_samples(encoding);
    const auto jpeg = encode(samples, encoding);
    for (std::size_t size = 0; size < jpeg.size() - 2; size += size < 200 ? 1 : 97) {
        // A copy of its own lets the address sanitizer see reads beyond the end.
        const std::vector<std::byte> cut(jpeg.begin(), jpeg.begin() + static_cast<std::ptrdiff_t>(size));
        EXPECT_LT(read(cut).size(), samples.size());
    }
    std::mt19937 random(2);
    for (int i = 0; i < 3000; ++i) {
        auto damaged = jpeg;
        // Mostly in the header, which decides about sizes and tables.
        damaged[random() % (i % 4 == 0 ? jpeg.size() : 120)] = static_cast<std::byte>(random());
        read(damaged);
    }
}

}  // namespace
}  // namespace rawspeed
