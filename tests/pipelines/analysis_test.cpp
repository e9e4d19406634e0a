#include <gtest/gtest.h>

#include "pipelines/vantrel_histogram_u16_variants.h"
#include "pipelines/vantrel_linear_color_transform_sqrt_f32_variants.h"
#include "pipelines/vantrel_linear_color_transform_sqrt_interleaved_u16_to_u8_variants.h"
#include "pipelines/vantrel_normalize_histogram_u32_u16_variants.h"
#include "pipelines/vantrel_rotate_ccw_variants.h"
#include "pipelines/vantrel_rotate_cw_variants.h"
#include "pipelines/vantrel_rotate_ud_variants.h"
#include "tests/pipelines/images.h"

namespace pipelines {
namespace {

Image<std::uint16_t> random_image(int width, int height) {
    Image<std::uint16_t> image(width, height, 3);
    fill_randomly(image, [](auto& random) { return random(); });
    return image;
}

TEST(Histogram, every_variant_counts_each_pixel_and_clamps_the_luminance) {
    for (const Region& region : regions) {
        auto image = random_image(region.width, region.height);
        // Exact in floats. Some luminances fall below 0 and some above 65535.
        constexpr float weights[] = {0.75F, 1, -0.5F};
        int counts[4][1024] = {};
        image.sliced(2, 0).for_each_element([&](int x, int y) {
            float luminance = 0;
            for (int c = 0; c < 3; ++c) {
                ++counts[c][image(x, y, c) / 64];
                luminance += weights[c] * image(x, y, c);
            }
            ++counts[3][std::clamp(static_cast<int>(luminance), 0, 65535) / 64];
        });
        for (const auto& variant : testable(vantrel_histogram_u16_variants)) {
            SCOPED_TRACE(testing::Message() << region.name << ", " << variant.name);
            Image<std::uint32_t, 2> histogram(4, 1024);
            histogram.fill(7);
            ASSERT_EQ(variant.run(image, weights[0], weights[1], weights[2], histogram), 0);
            expect_elements(histogram, 0, [&](int c, int bin) { return counts[c][bin]; });
        }
    }
}

TEST(NormalizeHistogram, every_variant_scales_each_channel_by_its_fullest_bin) {
    constexpr std::uint32_t fullest[] = {4, 11, 0, 3'000'000'000};
    Image<std::uint32_t, 2> counts(4, 1024);
    counts.for_each_element(
        [&](int c, int bin) { counts(c, bin) = bin == 1023 ? fullest[c] : fullest[c] / (2U + unsigned(bin) % 7); });
    counts.set_host_dirty();
    for (const auto& variant : testable(vantrel_normalize_histogram_u32_u16_variants)) {
        SCOPED_TRACE(variant.name);
        Image<std::uint16_t, 2> scaled(4, 1024);
        ASSERT_EQ(variant.run(counts, scaled), 0);
        // Devices may round a division the other way.
        expect_elements(scaled, variant.name == "opencl" ? 1 : 0, [&](int c, int bin) {
            return c == 2 ? 0
                          : std::floor(65535.0F / static_cast<float>(fullest[c]) * static_cast<float>(counts(c, bin)));
        });
    }
}

TEST(Rotate, every_variant_moves_each_pixel_to_its_place) {
    for (const Region& region : regions) {
        const int w = region.width, h = region.height;
        auto image = random_image(w, h);
        const auto expect_turned = [&](const auto& variants, int width, int height, const auto& expected) {
            for (const auto& variant : testable(variants)) {
                SCOPED_TRACE(testing::Message() << region.name << ", " << variant.name);
                Image<std::uint16_t> turned(width, height, 3);
                ASSERT_EQ(variant.run(image, turned), 0);
                expect_elements(turned, 0, expected);
            }
        };
        expect_turned(vantrel_rotate_ccw_variants, h, w, [&](int x, int y, int c) { return image(w - 1 - y, x, c); });
        expect_turned(vantrel_rotate_cw_variants, h, w, [&](int x, int y, int c) { return image(y, h - 1 - x, c); });
        expect_turned(vantrel_rotate_ud_variants, w, h,
                      [&](int x, int y, int c) { return image(w - 1 - x, h - 1 - y, c); });
    }
}

TEST(ColorTransformSqrt, every_variant_meets_the_formula) {
    float elements[] = {1.6F, -0.3F, 0.1F, -0.5F, 1.5F, -0.6F, -0.1F, -0.2F, 1.4F};
    Image<float, 1> matrix(elements, 9);
    matrix.set_host_dirty();
    for (const Region& region : regions) {
        SCOPED_TRACE(region.name);
        auto whole = random_image(region.width, region.height);
        whole.set_min(region.x, region.y);
        auto floats = region.make_image<float>(3);
        floats.for_each_value([](float& value, std::uint16_t from) { value = from / 65535.0F; }, whole);
        floats.set_host_dirty();
        const auto root = [&](int x, int y, int c) {
            double sum = 0;
            for (int k = 0; k < 3; ++k) sum += double{elements[c + 3 * k]} * floats(x, y, k);
            return std::sqrt(std::clamp(sum, 0.0, 1.0));
        };
        for (const auto& variant : testable(vantrel_linear_color_transform_sqrt_f32_variants)) {
            SCOPED_TRACE(variant.name);
            auto output = region.make_image<float>(3);
            ASSERT_EQ(variant.run(floats, matrix, output), 0);
            expect_elements(output, 1e-4, root);
        }
        for (const auto& variant : testable(vantrel_linear_color_transform_sqrt_interleaved_u16_to_u8_variants)) {
            SCOPED_TRACE(variant.name);
            auto output = Image<std::uint8_t>::make_interleaved(region.width, region.height, 3);
            output.set_min(region.x, region.y);
            ASSERT_EQ(variant.run(whole, matrix, output), 0);
            // The output is cut off to a whole number.
            expect_elements(output, 0.51, [&](int x, int y, int c) { return 255.9 * root(x, y, c) - 0.5; });
        }
    }
}

}  // namespace
}  // namespace pipelines
