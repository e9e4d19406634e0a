#include <HalideBuffer.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "pipelines/nazari_filters.h"
#include "pipelines/vantrel_demosaic_bayer_nazari_uint16_variants.h"
#include "pipelines/vantrel_demosaic_bilinear_BGGR_uint16_0_bit_extra_variants.h"
#include "pipelines/vantrel_demosaic_bilinear_BGGR_uint16_1_bit_extra_variants.h"
#include "pipelines/vantrel_demosaic_bilinear_BGGR_uint16_2_bit_extra_variants.h"
#include "pipelines/vantrel_demosaic_bilinear_GBRG_uint16_0_bit_extra_variants.h"
#include "pipelines/vantrel_demosaic_bilinear_GBRG_uint16_1_bit_extra_variants.h"
#include "pipelines/vantrel_demosaic_bilinear_GBRG_uint16_2_bit_extra_variants.h"
#include "pipelines/vantrel_demosaic_bilinear_GRBG_uint16_0_bit_extra_variants.h"
#include "pipelines/vantrel_demosaic_bilinear_GRBG_uint16_1_bit_extra_variants.h"
#include "pipelines/vantrel_demosaic_bilinear_GRBG_uint16_2_bit_extra_variants.h"
#include "pipelines/vantrel_demosaic_bilinear_RGGB_uint16_0_bit_extra_variants.h"
#include "pipelines/vantrel_demosaic_bilinear_RGGB_uint16_1_bit_extra_variants.h"
#include "pipelines/vantrel_demosaic_bilinear_RGGB_uint16_2_bit_extra_variants.h"
#include "pipelines/vantrel_demosaic_xtrans_naive_uint16_variants.h"
#include "tests/pipelines/images.h"
#include "vantrel/image_processing/cfa_patterns.h"

namespace {

using Mosaic = Halide::Runtime::Buffer<std::uint16_t, 2>;
using Image = Halide::Runtime::Buffer<std::uint16_t, 3>;

constexpr struct {
    const char* name;
    int width, height;
} sizes[] = {{"one pixel", 1, 1}, {"one row", 9, 1},       {"one column", 1, 9},      {"one cell", 2, 2},
             {"odd", 67, 35},     {"whole tiles", 64, 64}, {"a little more", 130, 97}};

/// Random samples with a border of three columns and two rows that lies outside the picture.
Mosaic random_mosaic(int width, int height, int highest) {
    Mosaic mosaic(width + 6, height + 4);
    mosaic.set_min(-3, -2);
    std::mt19937 random(7);
    mosaic.for_each_value([&](std::uint16_t& value) {
        value = static_cast<std::uint16_t>(random() % static_cast<unsigned>(highest + 1));
    });
    mosaic.set_host_dirty();
    return mosaic;
}

void expect_equal(Image& image, const auto& expected) {
    image.copy_to_host();
    int wrong = 0;
    image.for_each_element([&](int x, int y, int c) {
        if (image(x, y, c) == expected(x, y, c) || ++wrong > 3) return;
        ADD_FAILURE() << "at " << x << ", " << y << ", " << c << ": " << image(x, y, c) << " not " << expected(x, y, c);
    });
    EXPECT_EQ(wrong, 0);
}

/// A coordinate beyond the edge gives the nearest one inside of the same colour.
int same_color_inside(int position, int extent) {
    if (position < 0) position += 2;
    if (position >= extent) position -= 2;
    return std::clamp(position, 0, extent - 1);
}

struct BayerCase {
    const char* cell;
    int extra_bits;
    std::vector<pipelines::Variant<decltype(vantrel_demosaic_bilinear_RGGB_uint16_0_bit_extra_cpu)>> variants;
};
#define BAYER_CASES(cell)                                                                                  \
    {#cell, 0, pipelines::testable(vantrel_demosaic_bilinear_##cell##_uint16_0_bit_extra_variants)},       \
        {#cell, 1, pipelines::testable(vantrel_demosaic_bilinear_##cell##_uint16_1_bit_extra_variants)}, { \
#cell, 2, pipelines::testable(vantrel_demosaic_bilinear_##cell##_uint16_2_bit_extra_variants)      \
    }

TEST(DemosaicBilinear, all_variants_equal_the_plain_version) {
    const BayerCase cases[] = {BAYER_CASES(RGGB), BAYER_CASES(GRBG), BAYER_CASES(GBRG), BAYER_CASES(BGGR)};
    constexpr int black[3] = {30, 50, 41};
    for (const auto& bayer : cases) {
        const int n = bayer.extra_bits;
        const int bit_shift = n == 0 ? 0 : n + 1;
        const int highest_above_black = (1 << (16 - bit_shift)) - 1;
        const int highest = std::min(65535, highest_above_black + std::ranges::max(black));
        for (const auto& size : sizes) {
            // Some samples lie above what fits; they count as the highest that does.
            auto mosaic = random_mosaic(size.width, size.height, std::min(65535, highest + highest / 8));
            const auto expected = [&](int x, int y, int channel) {
                constexpr std::string_view colors = "RGB";
                const auto color_at = [&](int column, int row) {
                    return bayer.cell[(row & 1) * 2 + (column & 1)] == colors[static_cast<std::size_t>(channel)];
                };
                int sum = 0;
                int count = 0;
                for (int dy = -1; dy <= 1; ++dy) {
                    for (int dx = -1; dx <= 1; ++dx) {
                        const bool own = color_at(x, y);
                        if (own ? dx != 0 || dy != 0 : !color_at(x + dx, y + dy)) continue;
                        sum += std::min<int>(highest, mosaic(same_color_inside(x + dx, size.width),
                                                             same_color_inside(y + dy, size.height)));
                        ++count;
                    }
                }
                // The mean is kept to n binary places.
                const int mean = (sum << n) / count;
                return std::clamp(mean - (black[channel] << n), 0, highest_above_black << n) << (bit_shift - n);
            };
            for (const auto& variant : bayer.variants) {
                SCOPED_TRACE(testing::Message()
                             << bayer.cell << ", " << n << " bits, " << size.name << ", " << variant.name);
                Image output(size.width, size.height, 3);
                ASSERT_EQ(variant.run(static_cast<std::uint16_t>(bit_shift), black[0], black[1], black[2], 9999, mosaic,
                                      output),
                          0);
                expect_equal(output, expected);
            }
        }
    }
}

TEST(DemosaicBayerNazari, all_variants_equal_the_plain_version) {
    constexpr int black[4] = {30, 50, 41, 77};
    constexpr float normalize = 3.5f;
    constexpr int radius = nazari::radius;
    for (const auto& size : std::span(sizes).first(5)) {
        for (const auto& [offset_x, offset_y] : {std::pair{0, 0}, {-1, 2}, {3, 1}}) {
            auto mosaic = random_mosaic(size.width, size.height, 16383);
            const auto input = [&](int x, int y) -> double {
                return mosaic(std::clamp(x, 0, mosaic.dim(0).max()), std::clamp(y, 0, mosaic.dim(1).max())) -
                       black[(x & 1) + 2 * (y & 1)];
            };
            const auto filtered = [&](const nazari::Filter& filter, int x, int y) {
                double sum = 0;
                for (int i = 0; i < 121; ++i)
                    sum += filter[i / 11][i % 11] * input(x + i % 11 - radius, y + i / 11 - radius);
                return sum;
            };
            const auto energy = [&](int x, int y, int step_x, int step_y) {
                double sum = 0;
                for (int i = 0; i < 25; ++i) {
                    double response = 0;
                    for (int k = -radius; k <= radius; ++k) {
                        response +=
                            nazari::energy[k + radius] * input(x + i % 5 - 2 + k * step_x, y + i / 5 - 2 + k * step_y);
                    }
                    sum += response * response;
                }
                return sum;
            };
            pipelines::Image<double> expected(size.width, size.height, 3);
            expected.sliced(2, 0).for_each_element([&](int x, int y) {
                const int sign_x = (x + offset_x) & 1 ? -1 : 1, sign_y = (y + offset_y) & 1 ? -1 : 1;
                const double weight = energy(x, y, 0, 1) / (energy(x, y, 1, 0) + energy(x, y, 0, 1));
                const double c1 = filtered(nazari::c1, x, y) * sign_x * sign_y;
                const double c2 =
                    weight * filtered(nazari::c2a, x, y) * sign_x - (1 - weight) * filtered(nazari::c2b, x, y) * sign_y;
                const double luma = input(x, y) - c1 * sign_x * sign_y - c2 * (sign_x - sign_y);
                for (int c = 0; const double value : {luma - c1 - 2 * c2, luma + c1, luma - c1 + 2 * c2}) {
                    expected(x, y, c++) = std::clamp(value * normalize, 0.0, 65535.0);
                }
            });
            for (const auto& variant : pipelines::testable(vantrel_demosaic_bayer_nazari_uint16_variants)) {
                SCOPED_TRACE(testing::Message()
                             << size.name << ", " << offset_x << ", " << offset_y << ", " << variant.name);
                Image output(size.width, size.height, 3);
                ASSERT_EQ(
                    variant.run(mosaic, normalize, black[0], black[1], black[2], black[3], offset_x, offset_y, output),
                    0);
                pipelines::expect_elements(output, 1.2, expected);
            }
        }
    }
}

TEST(DemosaicXTransNaive, all_variants_equal_the_plain_version) {
    namespace cfa = vantrel::image_processing;
    constexpr int black[3] = {30, 50, 41};
    constexpr float normalize = 65535.0f / (14000 - 50);
    for (const auto& size : sizes) {
        for (const auto& [offset_x, offset_y] : {std::pair{0, 0}, {4, 1}, {2, 5}}) {
            auto mosaic = random_mosaic(size.width, size.height, 16383);
            const auto expected = [&](int x, int y, int channel) {
                const auto color_at = [&](int column, int row) {
                    return "RGB"[cfa::color_at({cfa::CfaKind::xtrans, offset_x, offset_y}, column, row)];
                };
                const char wanted = "RGB"[channel];
                float sum = 0;
                int count = 0;
                for (int dy = -1; dy <= 1; ++dy) {
                    for (int dx = -1; dx <= 1; ++dx) {
                        const bool own = color_at(x, y) == wanted;
                        if (own ? dx != 0 || dy != 0 : color_at(x + dx, y + dy) != wanted) continue;
                        if (wanted == 'G' && dx != 0 && dy != 0) continue;
                        sum += mosaic(std::max(0, x + dx), std::max(0, y + dy));
                        ++count;
                    }
                }
                const volatile float mean = count == 1 ? sum : sum * (1.0f / static_cast<float>(count));
                const volatile float above_black = mean - static_cast<float>(black[channel]);
                return static_cast<int>(std::clamp(above_black * normalize, 0.0f, 65535.0f));
            };
            for (const auto& variant : pipelines::testable(vantrel_demosaic_xtrans_naive_uint16_variants)) {
                SCOPED_TRACE(testing::Message()
                             << size.name << ", " << offset_x << ", " << offset_y << ", " << variant.name);
                Image output(size.width, size.height, 3);
                ASSERT_EQ(
                    variant.run(mosaic, normalize, black[0], black[1], black[2], 9999, offset_x, offset_y, output), 0);
                expect_equal(output, expected);
            }
        }
    }
}

}  // namespace
