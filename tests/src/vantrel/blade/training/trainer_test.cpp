/*
 * Tests the shipped filters and the trainer by the quality they reach on drawn scenes. An image is
 * denoised level by level from coarse to fine, and its error against the clean scene is compared
 * with that of the noisy input, in decibels. The scenes come from fixed seeds, so gains of
 * different filters or amplitudes can be compared with each other.
 */
#include "vantrel/blade/training/trainer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "vantrel/blade/training/scenes.h"
#include "vantrel/common/resource_path.h"

namespace vantrel::BLADE {
namespace {

using Array = BLADE_Multiscale_FilterBank_Array;

/// Far beyond the seeds of any training.
constexpr std::uint32_t first_seed = 1'000'000;

Image denoised(const Array& array, const std::vector<Image>& levels, float amplitude) {
    Image result;
    // Starts at the coarsest level to be denoised and ends at level 0.
    for (int lod = array.denoise_levels(amplitude, levels[0].width(), levels[0].height()); lod-- > 0;) {
        const auto level = levels.begin() + lod;
        Image output = make_image(level->width(), level->height());
        // The guide is the result of the level below, or the noisy image there in the first pass.
        // The list therefore needs one image more than there are levels to denoise. The result is
        // still being read here, hence the separate output.
        EXPECT_TRUE(array.denoise(level[0], result.host ? result : level[1], lod, amplitude, output));
        result = std::move(output);
    }
    return result;
}

/// After white balance and a gamma of 2.
double squared_error(const Scene& scene, const Image& image) {
    double sum = 0;
    for (int c = 0; c < 3; c++) {
        for (int y = 0; y < image.height(); y++) {
            for (int x = 0; x < image.width(); x++) {
                const double error = std::sqrt(image(x, y, c)) - std::sqrt(scene.clean[0](x, y, c));
                // sqrt(g · a) - sqrt(g · b) squared is g · (sqrt(a) - sqrt(b))², so the gain can
                // be multiplied in afterwards.
                sum += scene.gains[static_cast<std::size_t>(c)] * error * error;
            }
        }
    }
    return sum;
}

double mean_gain_db(const Array& array, float a) {
    constexpr std::uint32_t scenes = 12;
    double sum = 0;
    for (std::uint32_t i = 0; i < scenes; i++) {
        const Scene scene = draw_scene(first_seed + i, a);
        // Noisy error over denoised error, so more is better: 5 dB mean an error about 3.2 times
        // smaller, and 0 dB no change.
        sum += 10 * std::log10(squared_error(scene, scene.noisy[0]) /
                               squared_error(scene, denoised(array, scene.noisy, scene.amplitude())));
    }
    return sum / scenes;
}

class ShippedFilters : public testing::Test {
protected:
    // A fatal failure here keeps the test body from running, so the tests may dereference the
    // array.
    void SetUp() override {
        ASSERT_TRUE(array) << array.error().message;
        ASSERT_TRUE(array->check_usable());
    }

    const Result<Array> array = load_multiscale_filter_bank_array(resource_path(shipped_filter_bank_array));
};

TEST_F(ShippedFilters, gain_at_strong_noise_and_do_no_harm_at_weak) {
    const struct {
        float a;
        double gain_db;
    } goals[] = {{0.08f, 8}, {0.03f, 5}, {0.01f, 1.5}, {0.003f, 0}};
    for (const auto& goal : goals) EXPECT_GT(mean_gain_db(*array, goal.a), goal.gain_db) << goal.a;
}

TEST_F(ShippedFilters, leave_flat_grey_flat) {
    for (const int grey : {0, 300, 12000, 65535}) {
        std::vector<Image> levels;
        // Seven images, down to a side of 2: the last one is the guide for the level with side 4.
        for (int side = 128; side >= 2; side /= 2) {
            std::fill_n(levels.emplace_back(make_image(side, side)).data(), 3 * side * side, grey);
        }
        const Image result = denoised(*array, levels, 0.16f);
        const auto [darkest, brightest] = std::ranges::minmax(std::span{result.data(), 3 * 128 * 128});
        // Each level is cut to whole numbers.
        EXPECT_GE(darkest, grey - Array::max_denoise_levels);
        EXPECT_LE(brightest, grey);
    }
}

TEST(Trainer, learns_the_same_with_any_number_of_threads_and_goes_on_from_there) {
    BLADE_Checkpoint checkpoint = train({.scenes = 6, .threads = 3});
    // Compares exactly. Floating-point sums depend on their order, so the threads must not
    // influence the order in which scenes are added.
    EXPECT_TRUE(checkpoint.accumulators == train({.scenes = 6, .threads = 2}).accumulators);
    const double first_gain_db = mean_gain_db(solve_filters(checkpoint, 3), 0.05f);

    resume_training(checkpoint, {.scenes = 40, .threads = 3});
    // The number of scenes is a total, so going on from 6 to 40 adds 34.
    EXPECT_EQ(checkpoint.counter, 40u);
    EXPECT_GT(mean_gain_db(solve_filters(checkpoint, 3), 0.05f), std::max(first_gain_db, 4.0));
}

}  // namespace
}  // namespace vantrel::BLADE
