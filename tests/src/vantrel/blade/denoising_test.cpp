/*
 * Tests how filters are numbered, how many levels get denoised, which arrays are refused, and what
 * the selection and inference steps compute. The images are noise that depends on absolute pixel
 * coordinates, so a tile and the whole picture agree wherever they overlap. Banks are built from
 * the small configuration, changed in a field or two where a test needs it. In the pipeline test,
 * selection fills an index that inference then reads, so the two run in that order.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "tests/src/vantrel/blade/banks.h"

namespace vantrel::BLADE {
namespace {

using Array = BLADE_Multiscale_FilterBank_Array;

// Works on a copy, so the shared constant stays as it is. A lambda passed here must capture
// nothing, or it doesn't convert to a function pointer.
BLADE_FilterBankConfig changed(void (*change)(BLADE_FilterBankConfig&)) {
    BLADE_FilterBankConfig config = small_config;
    change(config);
    return config;
}

// With the noise level at 0, one bank serves several levels: the counts below reach 6 with this
// single bank, while two unchanged banks give 2 at either amplitude.
const BLADE_FilterBankConfig for_all_levels = changed([](auto& c) { c.noise_level = 0; });

/// The same pixels in the same places, whatever the rectangle.
Image make_noise(int left, int top, int width, int height) {
    Image image({width, height, 3});
    image.allocate_host();
    image.dim[0].min = left;
    image.dim[1].min = top;
    for (int y = top; y < top + height; y++) {
        // Each row has its own generator, seeded by its y, so a row doesn't depend on where the
        // rectangle starts or ends.
        std::mt19937 random(static_cast<unsigned>(y));
        // A pixel draws three numbers, so skipping 3 * left of them lands on the draws of column
        // left. A negative left would wrap in the cast, so the rectangles must start at 0 or
        // beyond.
        random.discard(3 * static_cast<unsigned>(left));
        for (int x = left; x < left + width; x++) {
            for (int c = 0; c < 3; c++) image(x, y, c) = static_cast<std::uint16_t>(9000 + random() % 2500);
        }
    }
    return image;
}

TEST(BladeConfig, numbers_its_filters) {
    const BLADE_FilterBankConfig config{.num_orientations = 12,
                                        .num_strengths = 4,
                                        .num_coherences = 3,
                                        .snr_buckets = true,
                                        .num_snrs = 3,
                                        .soe_buckets = true,
                                        .num_soes = 2,
                                        .quadruple = true};
    // 12 · 4 · 3 orientations, strengths and coherences, times 4 quadrants, 3 SNRs and 2 SoEs.
    EXPECT_EQ(config.num_filters(), 3456u);
    const Buckets buckets{.orientation = 3, .strength = 1, .coherence = 2, .quadrant = 2, .snr = 2, .soe = 0};
    // Orientation changes slowest and SoE fastest: ((((3 · 4 + 1) · 3 + 2) · 4 + 2) · 3 + 2) · 2 +
    // 0 = 1000.
    EXPECT_EQ(config.decompose_index(1000), buckets);
    EXPECT_EQ(config.compose_index(buckets), 1000u);
    // The number of SNRs doesn't count as long as snr_buckets is off.
    EXPECT_EQ(BLADE_FilterBankConfig{.num_snrs = 5}.num_filters(), 12u);
}

TEST(BladeArray, counts_the_denoised_levels) {
    // The cases hold references to these arrays, so both must outlive the table. The expected
    // numbers fit a rule by which a level needs a shorter side of 4 or more after halving: 16, 8,
    // 4 make three levels, 15, 7 make two, and 3 makes none.
    const Array single = make_array({for_all_levels}, 0.01f), two = make_array({small_config, small_config}, 0.01f);
    const struct {
        const Array& array;
        float amplitude;
        int width, height, levels;
    } cases[] = {
        {single, 0.01f, 900, 600, 1}, {single, 0.03f, 900, 600, 3}, {single, 0.05f, 900, 600, 4},
        {single, 9, 900, 600, 6},     {single, NAN, 900, 600, 1},   {single, 9, 900, 16, 3},
        {single, 9, 15, 600, 2},      {single, 9, 3, 3, 0},         {two, 0.001f, 900, 600, 2},
        {two, 9, 900, 600, 2},
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.array.denoise_levels(c.amplitude, c.width, c.height), c.levels) << &c - cases;
}

TEST(BladeArray, tells_when_it_cannot_denoise) {
    EXPECT_TRUE(make_array({small_config}, 0.01f).check_usable());
    EXPECT_FALSE(make_array({}, 0.01f).check_usable());
    for (const float noise_level : {0.0f, -1.0f, NAN, INFINITY})
        EXPECT_FALSE(make_array({small_config}, noise_level).check_usable());
    // The second configuration has 2 · 3 · 2 · 4 · 228 · 6 = 65664 filters, more than the 65536
    // values of a 16-bit index.
    for (const auto& config :
         {changed([](auto& c) { c.num_snrs = 0; }), changed([](auto& c) {
              c.num_snrs = 228;
              c.num_soes = 6;
          }),
          changed([](auto& c) { c.filter_size = 4; }), changed([](auto& c) { c.guide_filter_size = 5; }),
          changed([](auto& c) { c.num_taps = 3; }), changed([](auto& c) { c.quadruple = false; })}) {
        // The bad bank comes second, so a check of the first bank alone would not find it.
        EXPECT_FALSE(make_array({small_config, config}, 0.01f).check_usable());
    }
}

TEST(BladeArray, denoises_a_tile_from_its_borders_alone) {
    const Array array = make_array({for_all_levels}, 0.01f);
    Image whole = make_noise(0, 0, 91, 71);
    ASSERT_TRUE(array.denoise(make_noise(0, 0, 91, 71), make_noise(0, 0, 45, 35), 1, 0.05f, whole));

    // An even and an odd start, because the guide has half the resolution and the two round
    // differently.
    for (const int first : {20, 21}) {
        constexpr int side = 30, near = Array::input_border, coarse = Array::guide_border;
        // Halves the first and the last pixel and counts what lies between. From 20 to 49 that is
        // 10 to 24, or 15 pixels; from 21 to 50 it is 10 to 25, or 16. The border is added on both
        // sides.
        const int guide_side = (first + side - 1) / 2 - first / 2 + 1 + 2 * coarse;
        Image tile = make_noise(first, first, side, side);
        ASSERT_TRUE(array.denoise(make_noise(first - near, first - near, side + 2 * near, side + 2 * near),
                                  make_noise(first / 2 - coarse, first / 2 - coarse, guide_side, guide_side), 1, 0.05f,
                                  tile));
        for (int y = first; y < first + side; y++) {
            for (int x = first; x < first + side; x++) ASSERT_EQ(tile(x, y, 1), whole(x, y, 1)) << x << ' ' << y;
        }
    }
}

TEST(BladeFilterBank, runs_the_pipelines_of_its_size) {
    const Image input = make_noise(0, 0, 20, 20), guide = make_noise(0, 0, 10, 10);
    for (const int size : {3, 5, 7, 9, 11, 13}) {
        SCOPED_TRACE(size);
        BLADE_FilterBankConfig config = small_config;
        config.filter_size = size;
        // Every filter takes the pixel to the right, and adds the guide's pixel below.
        BLADE_FilterBank bank;
        bank.resize_filters(config);
        for (BLADE_Filter& filter : bank.filters) {
            // The first index is one past the centre of the input filter, the second is row 2,
            // column 1 of the 3 by 3 guide filter. The sums expected below need the other weights
            // to be zero.
            filter.weights[bank.num_input_weights() / 2 + 1] = filter.weights[bank.num_input_weights() + 7] = 1;
        }
        bank.update_halide_buffers();

        FilterIndex index({20, 20});
        index.allocate_host();
        Image output = make_noise(0, 0, 20, 20);
        // No pipelines exist for this size, so each call has to report an error instead of
        // running.
        if (size == 13) {
            EXPECT_EQ(bank.filter_selection(input, index).error().message,
                      "BLADE filter selection configuration not supported: fs=13 taps=2");
            EXPECT_EQ(bank.inference(input, index, output).error().message,
                      "BLADE inference configuration not supported: fs=13");
            EXPECT_FALSE(bank.inference_multiscale(input, guide, index, output));
            continue;
        }
        ASSERT_TRUE(bank.filter_selection(input, index));
        ASSERT_TRUE(bank.inference(input, index, output));
        EXPECT_EQ(output(8, 6, 2), input(9, 6, 2));
        ASSERT_TRUE(bank.inference_multiscale(input, guide, index, output));
        // Pixel (8, 6) falls on guide pixel (4, 3), and the one below that is (4, 4). Two values
        // below 11500 add up without leaving 16 bits.
        EXPECT_EQ(output(8, 6, 2), input(9, 6, 2) + guide(4, 4, 2));
    }
}

}  // namespace
}  // namespace vantrel::BLADE
