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
#include "pipelines/vantrel_demosaic_xtrans_uint16_variants.h"
#include "tests/pipelines/images.h"
#include "vantrel/image_processing/cfa_patterns.h"

namespace {

using Mosaic = Halide::Runtime::Buffer<std::uint16_t, 2>;
using Image = Halide::Runtime::Buffer<std::uint16_t, 3>;

constexpr struct {
    const char* name;
    int width, height;
} sizes[] = {{"one pixel", 1, 1}, {"one row", 9, 1},       {"one column", 1, 9},       {"one cell", 2, 2},
             {"odd", 67, 35},     {"whole tiles", 64, 64}, {"a little more", 130, 97}, {"wide", 530, 9}};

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
            // Samples above `highest` count as `highest`.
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

/// What DemosaicXTrans makes of a mosaic, pixel by pixel.
struct PlainXTrans {
    static constexpr std::uint16_t black[3] = {30, 50, 41};
    static constexpr float balance[3] = {2.125F, 1, 1.625F};
    static constexpr float normalize = 65535.0F / (14000 - 50);
    static constexpr double white = 62000;

    const Mosaic& mosaic;
    vantrel::image_processing::CfaLayout cfa;

    std::size_t color(int x, int y) const { return color_at(cfa, x, y); }

    /// Mirrors a coordinate beyond the edge at the nearest row or column that has pairs of red and blue.
    static int inside(int at, int offset, int extent) {
        if (at >= 0 && at < extent) return at;
        int axis = at < 0 ? 0 : extent - 1;
        while ((axis - offset) % 3 != 0) axis += at < 0 ? 1 : -1;
        return std::clamp(2 * axis - at, 0, extent - 1);
    }

    double level(int x, int y) const {
        const double sample = mosaic(inside(x, cfa.offset_x, mosaic.width()), inside(y, cfa.offset_y, mosaic.height()));
        return std::max(sample - black[color(x, y)], 0.0) * normalize;
    }

    static double ramp(double value, double from, double to) {
        return std::clamp((value - from) / (to - from), 0.0, 1.0);
    }

    /// The square root of a balanced sample. If it is clipped, red and blue around it tell how bright it was.
    double known(int x, int y) const {
        const auto root = [&](int u, int v) { return std::sqrt(level(u, v) / white * balance[color(u, v)]); };
        double brightest[3] = {}, clipped = 0;
        for (int v = y - 1; v <= y + 1; ++v) {
            for (int u = x - 1; u <= x + 1; ++u) {
                double& value = brightest[color(u, v)];
                value = std::max(value, root(u, v));
                clipped += ramp(level(u, v) / white, 0.98, 0.995);
            }
        }
        const double share = 0.7 * ramp(level(x, y) / white, 0.92, 0.99) * ramp(clipped, 0, 3);
        return root(x, y) + share * std::max((brightest[0] + brightest[2]) / 2 - root(x, y), 0.0);
    }

    struct Guess {
        double weight, green, other, lowest, highest;
    };

    /// Guesses the green at a red or blue site.
    Guess guess(int x, int y) const {
        // Red and blue sites lie in pairs. The other site of this pair lies in this direction.
        int dx = 0, dy = 0;
        for (const auto& [u, v] : {std::pair{1, 0}, {-1, 0}, {0, 1}, {0, -1}}) {
            if (color(x + u, y + v) != 1) dx = u, dy = v;
        }
        const auto along = [&](int distance) { return known(x + distance * dx, y + distance * dy); };
        const auto across = [&](int distance) { return known(x + distance * dy, y + distance * dx); };
        const double slope = along(0) - along(-2), bend = across(-1) + across(1) - across(-2) - across(2);
        const double green_along = (3 * (along(-1) + slope / 2) + along(2) + (along(1) - along(3)) / 2) / 4;
        const double green_across = (across(-1) + across(1)) / 2 + bend / 4;
        const double change_along = std::abs(along(-1) - along(2)) + std::abs(slope) + 0.03;
        const double change_across = std::abs(across(-1) - across(1)) + std::abs(bend) + 0.03;
        const double weight = 1 / change_along + 1 / change_across;
        const auto [lowest, highest] = std::minmax({along(-1), along(2), across(-1), across(1)});
        const double green = (green_along / change_along + green_across / change_across) / weight;
        return {weight, std::clamp(green, lowest, highest), along(0), lowest, highest};
    }

    /// Gives another colour for a green, by a line fitted to the guesses around a pixel.
    struct Line {
        double weight = 0, green = 0, other = 0, green_squared = 0, product = 0;

        void add(const Guess& guess, double share) {
            weight += share * guess.weight;
            green += share * guess.weight * guess.green;
            other += share * guess.weight * guess.other;
            green_squared += share * guess.weight * guess.green * guess.green;
            product += share * guess.weight * guess.green * guess.other;
        }

        double at(double value) const {
            const double mean_green = green / weight, mean_other = other / weight;
            const double slope = (product / weight - mean_green * mean_other + 0.04) /
                                 (green_squared / weight - mean_green * mean_green + 0.04);
            return mean_other + slope * (value - mean_green);
        }
    };

    Image develop() const {
        const int width = mosaic.width(), height = mosaic.height();
        std::vector<Guess> guesses;
        for (int y = -2; y < height + 2; ++y) {
            for (int x = -2; x < width + 2; ++x) guesses.push_back(color(x, y) == 1 ? Guess{} : guess(x, y));
        }
        const auto guess_at = [&](int x, int y) {
            return guesses[static_cast<std::size_t>((y + 2) * (width + 4) + x + 2)];
        };
        Image developed(width, height, 3);
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x) {
                Line lines[3];
                for (int dy = -2; dy <= 2; ++dy) {
                    for (int dx = -2; dx <= 2; ++dx) {
                        lines[color(x + dx, y + dy)].add(guess_at(x + dx, y + dy),
                                                         (3 - std::abs(dx)) * (3 - std::abs(dy)));
                    }
                }
                double green = known(x, y);
                if (const std::size_t own = color(x, y); own != 1) {
                    const Guess& here = guess_at(x, y);
                    green = std::clamp(here.green + green - lines[own].at(here.green), here.lowest, here.highest);
                }
                const double roots[] = {lines[0].at(green), green, lines[2].at(green)};
                for (std::size_t c = 0; c < 3; ++c) {
                    const double light = std::pow(std::max(roots[c], 0.0), 2) / balance[c];
                    developed(x, y, static_cast<int>(c)) =
                        static_cast<std::uint16_t>(std::min(light, 1.0) * white + 0.5);
                }
            }
        }
        return developed;
    }
};

TEST(DemosaicXTrans, all_variants_equal_the_plain_version) {
    using P = PlainXTrans;
    for (const auto& size : sizes) {
        Mosaic mosaic(size.width, size.height);
        pipelines::fill_randomly(mosaic, [](auto& random) { return random() % 16384; });
        for (const auto& [offset_x, offset_y] : {std::pair{0, 0}, {4, 1}, {2, 5}}) {
            const Image expected =
                P{mosaic, {vantrel::image_processing::CfaKind::xtrans, offset_x, offset_y}}.develop();
            for (const auto& variant : pipelines::testable(vantrel_demosaic_xtrans_uint16_variants)) {
                SCOPED_TRACE(testing::Message()
                             << size.name << ", " << offset_x << ", " << offset_y << ", " << variant.name);
                Image output(size.width, size.height, 3);
                ASSERT_EQ(variant.run(mosaic, P::normalize, P::black[0], P::black[1], P::black[2], 9999, offset_x,
                                      offset_y, P::balance[0], P::balance[1], P::balance[2], P::white, output),
                          0);
                pipelines::expect_elements(output, 4, expected);
            }
        }
    }
}

}  // namespace
