/*
 * Checks the bilinear resizers for 16-bit and float output against the formula in double
 * precision. Random images of many shapes go through every testable variant, and `expected`
 * recomputes each output pixel from the same input. Two smaller tests pin down exact results for
 * halving and copying, and the error codes for buffers that do not fit.
 */
#include "pipelines/vantrel_bilinear_resizer_u16_to_f32_variants.h"
#include "pipelines/vantrel_bilinear_resizer_u16_variants.h"
#include "tests/pipelines/images.h"

namespace {

using pipelines::expect_elements;
using pipelines::Image;

Image<std::uint16_t> noise(int width, int height, int channels) {
    Image<std::uint16_t> image(width, height, channels);
    pipelines::fill_randomly(image, [](auto& random) { return random() % 65536; });
    return image;
}

/// The resizer in plain double precision, before the result is stored.
double expected(const Image<std::uint16_t>& input, const double scale_x, const double scale_y, int x, int y, int c) {
    // Pixels are matched by their centres. When halving, output 0 lies at 0.5 * 2 - 0.5 = 0.5,
    // midway between inputs 0 and 1; at equal sizes each pixel falls exactly on its own.
    const double source_x = (x + 0.5) * scale_x - 0.5;
    const double source_y = (y + 0.5) * scale_y - 0.5;
    const auto at = [&](double column, double row) -> double {
        // Neighbours outside the input repeat its edge. The limits come from the buffer, since an
        // input need not begin at 0.
        return input(std::clamp(static_cast<int>(column), input.dim(0).min(), input.dim(0).max()),
                     std::clamp(static_cast<int>(row), input.dim(1).min(), input.dim(1).max()), c);
    };
    // Rounding goes down rather than towards 0, as enlarging gives negative positions: -0.4 must
    // become column -1 with a fraction of 0.6, which the clamp then turns into the first column.
    const double left = std::floor(source_x), top = std::floor(source_y);
    return std::lerp(std::lerp(at(left, top), at(left + 1, top), source_x - left),
                     std::lerp(at(left, top + 1), at(left + 1, top + 1), source_x - left), source_y - top);
}

/// Runs every variant and compares it with the plain version; `unit` is what one step of the input is in the output.
template <typename T, typename Variants>
void expect_all_variants_resize(const Variants& variants, double unit, double tolerance) {
    // The formula works on absolute coordinates, so origins must follow the scale. In the last
    // case output 5 lies at 5.5 * 2 - 0.5 = 10.5, just inside an input that begins at 10.
    const struct {
        const char* name;
        int width, height, channels, to_width, to_height;
        /// Where input and output begin.
        int x = 0, y = 0, to_x = 0, to_y = 0;
    } cases[] = {
        {"one pixel", 1, 1, 1, 1, 1},          {"one pixel to many", 1, 1, 3, 37, 5},
        {"many to one pixel", 33, 7, 3, 1, 1}, {"one column", 1, 200, 3, 1, 77},
        {"one row", 200, 1, 3, 77, 1},         {"halved", 128, 130, 3, 64, 65},
        {"halved, odd", 131, 67, 3, 65, 33},   {"enlarged", 45, 31, 1, 301, 130},
        {"kept", 70, 70, 4, 70, 70},           {"part of a halved image", 66, 42, 3, 33, 21, 10, 30, 5, 15},
    };
    for (const auto& c : cases) {
        auto input = noise(c.width, c.height, c.channels);
        input.set_min(c.x, c.y);
        for (const auto& variant : pipelines::testable(variants)) {
            SCOPED_TRACE(testing::Message() << c.name << ", " << variant.name);
            Image<T> output(c.to_width, c.to_height, c.channels);
            output.set_min(c.to_x, c.to_y);
            ASSERT_EQ(variant.run(input, output), 0);
            expect_elements(output, tolerance, [&](int x, int y, int channel) {
                const double value = expected(input, static_cast<double>(c.width) / c.to_width,
                                              static_cast<double>(c.height) / c.to_height, x, y, channel);
                // Whole-number outputs drop the fraction, while float outputs keep it and are only
                // scaled by `unit`.
                return std::is_integral_v<T> ? std::floor(value) : value * unit;
            });
        }
    }
}

TEST(BilinearResizer, all_variants_follow_the_formula) {
    // Single precision may fall on the other side of a whole number, where the result is cut off.
    expect_all_variants_resize<std::uint16_t>(vantrel_bilinear_resizer_u16_variants, 1, 1);
    // Here 65535 becomes 1. The tolerance of 2e-5 is about 1.3 steps of the input.
    expect_all_variants_resize<float>(vantrel_bilinear_resizer_u16_to_f32_variants, 1.0 / 65535, 2e-5);
}

TEST(BilinearResizer, halving_truncates_the_mean_and_equal_sizes_copy) {
    Image<std::uint16_t> input(4, 2, 1);
    // Two rows of four pixels. The left block has the mean (1 + 2 + 2 + 2) / 4 = 1.75, which must
    // become 1 and not 2; the right one shows that a sum of the largest values does not overflow.
    const std::uint16_t pixels[] = {1, 2, 65535, 65535, 2, 2, 65535, 65535};
    std::copy(std::begin(pixels), std::end(pixels), input.data());
    // Writing through data() goes unnoticed by the buffer, so it has to be told before a variant
    // on a device reads it.
    input.set_host_dirty();
    for (const auto& variant : pipelines::testable(vantrel_bilinear_resizer_u16_variants)) {
        SCOPED_TRACE(variant.name);
        Image<std::uint16_t> half(2, 1, 1), copy(4, 2, 1);
        ASSERT_EQ(variant.run(input, half), 0);
        ASSERT_EQ(variant.run(input, copy), 0);
        // A variant may leave its result on a device, and the elements are read directly below.
        half.copy_to_host();
        copy.copy_to_host();
        EXPECT_EQ(half(0, 0, 0), 1);
        EXPECT_EQ(half(1, 0, 0), 65535);
        EXPECT_TRUE(std::equal(std::begin(pixels), std::end(pixels), copy.data()));
    }
}

TEST(BilinearResizer, refuses_unfit_buffers_without_ending_the_program) {
    auto input = noise(8, 8, 3);
    Image<std::uint16_t> fewer_channels(4, 4, 2);
    Halide::Runtime::Buffer<float, 3> other_type(4, 4, 3);
    // Each call spoils one thing about the output: the number of channels, the element type, or
    // its presence. The type is checked only at run time, because the pipeline takes untyped
    // Halide buffers.
    EXPECT_EQ(vantrel_bilinear_resizer_u16(input, fewer_channels), halide_error_code_constraint_violated);
    EXPECT_EQ(vantrel_bilinear_resizer_u16(input, other_type), halide_error_code_bad_type);
    EXPECT_EQ(vantrel_bilinear_resizer_u16(input, nullptr), halide_error_code_buffer_argument_is_null);
}

}  // namespace
