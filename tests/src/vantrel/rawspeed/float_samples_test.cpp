#include "vantrel/rawspeed/detail/float_samples.h"

#include <gmock/gmock.h>

#include <cmath>
#include <vector>

namespace rawspeed {
namespace {

/// The number's bits, for an exponent of `exponent_bits`.
std::uint32_t encode(double value, int bits, int exponent_bits) {
    const int mantissa_bits = bits - 1 - exponent_bits, bias = (1 << (exponent_bits - 1)) - 1;
    int exponent = 0;
    const double mantissa = std::frexp(std::abs(value), &exponent);
    const int stored_exponent = std::max(exponent - 1 + bias, 0);
    // Numbers too small for a whole mantissa have the lowest exponent and no leading 1.
    const double scaled = stored_exponent == 0 ? std::ldexp(std::abs(value), mantissa_bits + bias - 1)
                                               : std::ldexp(2 * mantissa - 1, mantissa_bits);
    return (value < 0 ? 1U << (bits - 1) : 0) | static_cast<std::uint32_t>(stored_exponent) << mantissa_bits |
           static_cast<std::uint32_t>(std::lround(scaled));
}

TEST(FloatFormat, reads_every_size_and_layout) {
    const double values[] = {0, -3, 5e-5, 0.01, 0.5, 1, 1.75, 2, 1000};
    for (const auto& [bits, exponent_bits] : {std::pair{16, 5}, {24, 7}, {32, 8}}) {
        std::vector<std::uint32_t> numbers;
        for (const double value : values) numbers.push_back(encode(value, bits, exponent_bits));
        const int size = bits / 8;
        std::vector<std::byte> little_endian, big_endian, by_significance;
        for (const std::uint32_t number : numbers) {
            for (int i = 0; i < size; ++i) little_endian.push_back(static_cast<std::byte>(number >> 8 * i));
            for (int i = size - 1; i >= 0; --i) big_endian.push_back(static_cast<std::byte>(number >> 8 * i));
        }
        std::uint32_t before = 0;
        for (int i = size - 1; i >= 0; --i) {
            for (const std::uint32_t number : numbers) {
                by_significance.push_back(static_cast<std::byte>((number >> 8 * i) - before));
                before = number >> 8 * i;
            }
        }
        const FloatFormat formats[] = {
            {.bits = bits, .white = 2, .byte_order = vexif::ByteOrder::little_endian},
            {.bits = bits, .white = 2, .byte_order = vexif::ByteOrder::big_endian},
            {.bits = bits, .white = 2, .difference_step = 1},
        };
        std::vector<std::byte>* const rows[] = {&little_endian, &big_endian, &by_significance};
        for (std::size_t i = 0; i < std::size(formats); ++i) {
            std::vector<std::uint16_t> samples(std::size(values));
            formats[i].undo_differences(*rows[i]);
            formats[i].convert(*rows[i], samples);
            EXPECT_THAT(samples, testing::ElementsAre(0, 0, 2, 328, 16384, 32768, 57343, 65535, 65535))
                << bits << " bits, layout " << i;
        }
    }
}

}  // namespace
}  // namespace rawspeed
