#include "vantrel/rawspeed/detail/jpeg_xl_decompression.h"

#include <gtest/gtest.h>

#include <string_view>
#include <vector>

namespace rawspeed {
namespace {

TEST(JpegXl, gets_no_more_memory_than_its_samples_need) {
    using namespace std::string_view_literals;
    // Black, 1000 x 1000 pixels, with 100 further channels that would take 800 MB.
    constexpr std::string_view image =
        "\xFF\x0A\x3A\x1F\x01\x1F\x83\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\x47\xD1\x22\x08\0\0\0\0\0\0\0\0"
        "\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\x02\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\x01\0\x14\x01\0\0"
        "\x40\0\x04\x40\0\x04\x40\0\x04\x40\0\x04\x40\0\x04\x40\0\x04\x40\0\x04\x40\0\x04\0\x2B\x59\x91\x82\x82\xC2"
        "\x3D\x3B\x81\x73\x95\xCC\xBF\x04\x45\x9A\x83\xD7\xC8\xD7\x37\xB9\xB1\x77\xC5\x43\xFC\xC7\xBB\xFB\x34\x6B\x5C"
        "\xAF\x1E\xED\xEA\xEF\x7B\x30\x36\xF7\x57\xA0\x7C\xEE\xD9\x3F\xF5\x7A\xB6\x97\xFA\x7A\xFF\x25\xF2\x50\x84\x89"
        "\x4D\xB2\x7D\x3B\x4B\x12\x16\0\x08\x03\x03\x03\x03\x03\x03\x03\x03\x03\x03\x03\x03\x03\x03\x03\x03"sv;
    std::vector<std::uint16_t> samples(1'000'000);
    const Point size{1000, 1000};
    EXPECT_FALSE(decompress_jpeg_xl(std::as_bytes(std::span(image)), size,
                                    {.samples = samples.data(), .row_stride = 1000, .size = size}));
}

}  // namespace
}  // namespace rawspeed
