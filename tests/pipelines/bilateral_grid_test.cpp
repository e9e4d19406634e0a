/*
 * Compares the bilateral grid pipelines with the same formulas worked out in plain double
 * precision. A grid is indexed by x, y, bin and c; the constructor's grid keeps summed logarithms
 * at c = 0 and the weight behind them at c = 1. Each comparing test builds its input once, then
 * gives every testable variant a new output and lets expect_elements visit the cells. One further
 * test looks only at the returned error code.
 */
#include <vector>

#include "pipelines/vantrel_bilateral_grid_blurrer_spatially_and_range_variants.h"
#include "pipelines/vantrel_bilateral_grid_blurrer_spatially_variants.h"
#include "pipelines/vantrel_bilateral_grid_cumsum_variants.h"
#include "pipelines/vantrel_bilateral_grid_loglum_constructor_8_variants.h"
#include "tests/pipelines/images.h"

namespace {

using pipelines::expect_elements;
using pipelines::fill_randomly;
using pipelines::Image;
using Grid = Image<float, 4>;

/// Cells and bins of grids.
constexpr struct { int width, height, bins; } shapes[] = {{1, 1, 1}, {1, 9, 4}, {9, 1, 3}, {37, 19, 7}};

// Values run from 0.1 to 1.099 in steps of 0.001. They must stay above 0, because the test of the
// cumulative shares divides by the sum of a cell's weights.
Grid random_grid(int width, int height, int bins) {
    Grid grid(width, height, bins, 2);
    fill_randomly(grid, [](auto& random) { return 0.1 + static_cast<double>(random() % 1000) / 1000; });
    return grid;
}

TEST(BilateralGrid, sorts_pixels_into_bins_by_their_luminance) {
    constexpr int bins = 8;
    const double log_range = std::log(16383);
    // Both ends of the range, and the middle of each bin, from where rounding takes no pixel into the next bin.
    std::vector<double> levels = {0, 65535};
    for (int i = 0; i < bins; ++i) levels.push_back(65535 * std::exp(((i + 0.5) / bins - 1) * log_range));

    for (const auto& region : pipelines::regions) {
        // Only a region's size is used below and the input begins at 0, 0, so regions shifted
        // along x are left out.
        if (region.x != 0) continue;
        Image<std::uint16_t> input(region.width, region.height, 3);
        std::mt19937 random(1);
        for (int y = 0; y < region.height; ++y) {
            for (int x = 0; x < region.width; ++x) {
                const double level = levels[random() % levels.size()];
                for (int c = 0; c < 3; ++c) input(x, y, c) = static_cast<std::uint16_t>(level * (1 - 0.1 * c));
            }
        }
        input.set_host_dirty();

        // Sizes round up, so pixels left over at the right or bottom still get a cell: 37 pixels
        // need (37 + 7) / 8 = 5.
        Grid expected((region.width + 7) / 8, (region.height + 7) / 8, bins, 2);
        expected.for_each_element([&](int x, int y, int z, int c) {
            const double centre = ((z + 0.5) / bins - 1) * log_range;
            // Every bin starts with a weight of 0.1 / 8 = 0.0125 at its own centre, so a bin
            // without pixels still has that centre as its mean. The weights of a whole cell add up
            // to 0.1 + 1 = 1.1.
            expected(x, y, z, c) = static_cast<float>((c == 0 ? centre : 1) * 0.1 / bins);
        });
        // The loops cover whole cells, even past the image, where `channel` repeats the last
        // column or row. Each cell thus gets 64 samples, which is why 1 / 64 is the right share at
        // the edges too.
        for (int y = 0; y < expected.height() * 8; ++y) {
            for (int x = 0; x < expected.width() * 8; ++x) {
                const auto channel = [&](int c) {
                    return input(std::min(x, region.width - 1), std::min(y, region.height - 1), c) / 65535.0;
                };
                const double luminance = 0.2 * channel(0) + 0.9 * channel(1) + 0.1 * channel(2);
                // Black has no finite logarithm, so it is raised to 1 / 16383, which falls into
                // bin 0. The brightest pixels come to about 1.09 with these weights and are
                // brought back to 1.
                const double logarithm = std::log(std::clamp(luminance, 1 / 16383.0, 1.0));
                // A luminance of 1 gives (0 + 1) * 8 = 8, one past the last bin, and is put into
                // bin 7.
                const int bin = std::min(static_cast<int>((logarithm / log_range + 1) * bins), bins - 1);
                expected(x / 8, y / 8, bin, 0) += static_cast<float>(logarithm / 64);
                expected(x / 8, y / 8, bin, 1) += 1.0F / 64;
            }
        }
        for (const auto& variant : pipelines::testable(vantrel_bilateral_grid_loglum_constructor_8_variants)) {
            SCOPED_TRACE(testing::Message() << region.name << ", " << variant.name);
            Grid grid(expected.width(), expected.height(), bins, 2);
            ASSERT_EQ(variant.run(input, 1.0F / bins, 0.2F, 0.9F, 0.1F, grid), 0);
            expect_elements(grid, 1e-5, [&](auto... at) { return expected(at...); });
        }
    }
}

TEST(BilateralGrid, refuses_too_few_bins) {
    Image<std::uint16_t> input(8, 8, 3);
    input.fill(65535);
    Grid grid(1, 1, 4, 2);
    // A bin size of 1 / 8 needs bins 0 to 7, while the grid ends at 3.
    EXPECT_EQ(vantrel_bilateral_grid_loglum_constructor_8(input, 1.0F / 8, 0.2F, 0.7F, 0.1F, grid),
              halide_error_code_access_out_of_bounds);
}

/// `reach_z` is how many bins away a value still counts.
template <typename Variants>
void expect_blurred(const Variants& variants, int reach_z) {
    // The weights add up to 1, so a constant grid keeps its values. They are indexed by offset +
    // 2, which limits reach_z to 2.
    constexpr double weights[] = {1 / 16.0, 4 / 16.0, 6 / 16.0, 4 / 16.0, 1 / 16.0};
    for (const auto& shape : shapes) {
        auto input = random_grid(shape.width, shape.height, shape.bins);
        for (const auto& variant : pipelines::testable(variants)) {
            SCOPED_TRACE(testing::Message() << shape.width << " x " << shape.height << ", " << variant.name);
            Grid output(shape.width, shape.height, shape.bins, 2);
            ASSERT_EQ(variant.run(input, output), 0);
            expect_elements(output, 1e-5, [&](int x, int y, int z, int c) {
                double sum = 0;
                for (int k = -reach_z; k <= reach_z; ++k) {
                    for (int j = -2; j <= 2; ++j) {
                        for (int i = -2; i <= 2; ++i) {
                            // Positions outside the grid repeat its edge. In a grid one cell wide
                            // all five columns read the same cell, so the blur along x changes
                            // nothing there.
                            sum += weights[i + 2] * weights[j + 2] * (reach_z == 0 ? 1 : weights[k + 2]) *
                                   input(std::clamp(x + i, 0, shape.width - 1), std::clamp(y + j, 0, shape.height - 1),
                                         std::clamp(z + k, 0, shape.bins - 1), c);
                        }
                    }
                }
                return sum;
            });
        }
    }
}

TEST(BilateralGrid, blurs_each_bin_or_all_together) {
    expect_blurred(vantrel_bilateral_grid_blurrer_spatially_variants, 0);
    expect_blurred(vantrel_bilateral_grid_blurrer_spatially_and_range_variants, 2);
}

TEST(BilateralGrid, sums_the_share_of_pixels_below_each_bin) {
    for (const auto& shape : shapes) {
        auto input = random_grid(shape.width, shape.height, shape.bins);
        for (const auto& variant : pipelines::testable(vantrel_bilateral_grid_cumsum_variants)) {
            SCOPED_TRACE(testing::Message() << shape.width << " x " << shape.height << ", " << variant.name);
            // There is one level more than there are bins, since both ends are stored: weights
            // 0.2, 0.3 and 0.5 give 0, 0.2, 0.5 and 1.
            Image<float> output(shape.width, shape.height, shape.bins + 1);
            ASSERT_EQ(variant.run(input, output), 0);
            expect_elements(output, 1e-5, [&](int x, int y, int z) {
                double below = 0, total = 0;
                for (int bin = 0; bin < shape.bins; ++bin) {
                    total += input(x, y, bin, 1);
                    if (bin < z) below += input(x, y, bin, 1);
                }
                return below / total;
            });
        }
    }
}

}  // namespace
