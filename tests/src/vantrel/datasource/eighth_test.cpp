#include <gtest/gtest.h>
#include <turbojpeg.h>

#include <cmath>

#include "sample_photos/Camera.h"
#include "tests/src/vantrel/datasource/load.h"

namespace vantrel::ds {
namespace {

using sample_photos::FilterPattern;

/// Not a multiple of eight.
constexpr int width = 461;
constexpr int height = 307;

std::vector<std::byte> raw_file(FilterPattern filters, int bits, int black, int white) {
    static const sample_photos::Lens lens{"", {}, 50, {}, {1, 0}, {1, 0}, {}};
    const sample_photos::Camera camera{
        .make = "Test",
        .model = "Camera",
        .file_prefix = "",
        .filters = filters,
        .bits = bits,
        .black_levels = {black, black, black, black},
        .white_level = white,
        .masked_left = 6,
        .masked_top = 6,
        .full_well = 1e12F,
        .read_noise = 0,
        .daylight_matrix = {0.9020, -0.2890, -0.0715, -0.4535, 1.2436, 0.2348, -0.0934, 0.1919, 0.7086},
        .tungsten_matrix = {},
        .compression = sample_photos::Compression::none,
        .tile_size = 0};
    return *sample_photos::take_photo({.scene = sample_photos::color_chart,
                                       .camera = camera,
                                       .lens = lens,
                                       .light = sample_photos::daylight,
                                       .width = width,
                                       .height = height,
                                       .exposure_ev = -0.5F})
                .encode();
}

std::vector<std::byte> jpeg_file() {
    std::vector<std::uint8_t> pixels;
    for (int i = 0; i < width * height * 3; ++i) pixels.push_back(static_cast<std::uint8_t>(i / 37 * 11));
    const std::unique_ptr<void, void (*)(void*)> jpeg{tj3Init(TJINIT_COMPRESS), tj3Destroy};
    tj3Set(jpeg.get(), TJPARAM_QUALITY, 90);
    tj3Set(jpeg.get(), TJPARAM_SUBSAMP, TJSAMP_444);
    unsigned char* data = nullptr;
    std::size_t size = 0;
    tj3Compress8(jpeg.get(), pixels.data(), width, 0, height, TJPF_RGB, &data, &size);
    const std::vector<std::byte> file(reinterpret_cast<std::byte*>(data), reinterpret_cast<std::byte*>(data) + size);
    tj3Free(data);
    return file;
}

Result<HalideBuffer<std::uint16_t, 3>> load_eighth(DataSource source) {
    std::unique_ptr<LoadingByProduct> product;
    for (std::size_t i = 0; i < 2; ++i) {
        auto made = source.steps[i].fn(source, product.get());
        if (!made) return made.error();
        product = *std::move(made);
    }
    if (!source.take_eighth) return Error{.message = "only as a whole"};
    return source.take_eighth(source, *product);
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
