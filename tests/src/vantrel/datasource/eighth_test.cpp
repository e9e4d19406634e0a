#include <gtest/gtest.h>

#include <cmath>

#include "tests/src/vantrel/datasource/load.h"
#include "tests/src/vantrel/datasource/test_files.h"

namespace vantrel::ds {
namespace {

using sample_photos::FilterPattern;

/// Not a multiple of eight.
constexpr int width = 461;
constexpr int height = 307;

sample_photos::DngFile photograph(FilterPattern filters, int bits, int black, int white) {
    auto camera = perfect_camera(filters, bits, black, white);
    camera.masked_left = 6;
    camera.masked_top = 6;
    return sample_photos::take_photo({.scene = sample_photos::color_chart,
                                      .camera = camera,
                                      .lens = perfect_lens,
                                      .light = sample_photos::daylight,
                                      .width = width,
                                      .height = height,
                                      .exposure_ev = -0.5F});
}

std::vector<std::byte> raw_file(FilterPattern filters, int bits, int black, int white) {
    return *photograph(filters, bits, black, white).encode();
}

std::vector<std::byte> jpeg_file() {
    std::vector<std::uint8_t> pixels;
    for (int i = 0; i < width * height * 3; ++i) pixels.push_back(static_cast<std::uint8_t>(i / 37 * 11));
    return encode_jpeg(pixels, width, height);
}

TEST(Eighth, small_burnt_out_spots_stay_grey) {
    const auto glints = [](const sample_photos::Place& place) -> sample_photos::Color {
        const auto within = [](float position) { return static_cast<int>(position * height) % 16 < 4; };
        const float light = within(place.x) && within(place.y) ? 20 : 0.05F;
        return {light, light, light};
    };
    const auto photograph = [&](FilterPattern filters) {
        return sample_photos::take_photo({.scene = glints,
                                          .camera = perfect_camera(filters, 14, 512, 16000),
                                          .lens = perfect_lens,
                                          .light = sample_photos::daylight,
                                          .width = width,
                                          .height = height});
    };
    for (const auto& photo : {photograph(FilterPattern::bayer("RGGB")), as_linear(photograph)}) {
        SCOPED_TRACE(photo.channels);
        const TemporaryFile file("eighth_test.dng", *photo.encode());
        const auto eighth = load_eighth(make_raw_file_data_source(nullptr, file.path()));
        ASSERT_TRUE(eighth) << eighth.error().to_log_string();
        ASSERT_GT((*eighth)(2, 2, 1), 3 * (*eighth)(3, 3, 1));
        for (const int channel : {0, 2}) {
            const auto over_green = [&](int at) { return 1.0 * (*eighth)(at, at, channel) / (*eighth)(at, at, 1); };
            EXPECT_NEAR(over_green(2), over_green(3), 0.03);
        }
    }
}

TEST(Eighth, looks_like_the_whole_photo) {
    const struct {
        const char* name;
        std::vector<std::byte> file;
        /// In 16 bits. At edges, demosaicing takes colours from the other side.
        double mean_error;
    } cases[] = {
        {"RGGB", raw_file(FilterPattern::bayer("RGGB"), 14, 512, 16000), 300},
        {"GRBG, bright black", raw_file(FilterPattern::bayer("GRBG"), 12, 1000, 4095), 300},
        {"GBRG, 16 bits", raw_file(FilterPattern::bayer("GBRG"), 16, 0, 65535), 300},
        {"BGGR", raw_file(FilterPattern::bayer("BGGR"), 10, 64, 1023), 300},
        {"X-Trans", raw_file(FilterPattern::xtrans(0, 0), 14, 1024, 16383), 500},
        {"X-Trans, moved", raw_file(FilterPattern::xtrans(4, 1), 14, 1024, 16383), 500},
        {"NEF", as_nef(photograph(FilterPattern::bayer("RGGB"), 14, 600, 16383)).encode(), 300},
        {"linear", *as_linear([](FilterPattern filters) { return photograph(filters, 14, 512, 16000); }).encode(), 1},
        {"filters that only LibRaw knows", raw_file(FilterPattern::bayer("RBGG"), 14, 512, 16000), 1},
        {"JPEG", jpeg_file(), 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const TemporaryFile file("eighth_test.dng", c.file);
        const auto whole = load(make_raw_file_data_source(nullptr, file.path()));
        ASSERT_TRUE(whole) << whole.error().to_log_string();
        const auto eighth = load_eighth(make_raw_file_data_source(nullptr, file.path()));
        ASSERT_TRUE(eighth) << eighth.error().to_log_string();
        ASSERT_EQ(eighth->width(), whole->image.width() / 8);
        ASSERT_EQ(eighth->height(), whole->image.height() / 8);

        double error = 0;
        for (int channel = 0; channel < 3; ++channel) {
            for (int y = 0; y < eighth->height(); ++y) {
                for (int x = 0; x < eighth->width(); ++x) {
                    double mean = 0;
                    for (int i = 0; i < 64; ++i) mean += whole->image(8 * x + i % 8, 8 * y + i / 8, channel) / 64.0;
                    error += std::abs(mean - (*eighth)(x, y, channel));
                }
            }
        }
        EXPECT_LT(error / (3 * eighth->width() * eighth->height()), c.mean_error);
    }
}

}  // namespace
}  // namespace vantrel::ds
