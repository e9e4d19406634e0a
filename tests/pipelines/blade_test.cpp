/*
 * Tests two halves of a filtering scheme: selection gives each pixel the number of a filter, and
 * inference applies the filter with that number. For inference, the reference sums the weighted
 * pixels directly. For selection, it goes from gradients to smoothed tensors, from those to a
 * Structure, and on to the digits that make up the number. The multiscale forms also read a guide
 * of half the size, found at x >> 1, y >> 1. Both halves share the same cases and pictures, and
 * reads outside an image repeat its edge.
 */
#include <array>
#include <functional>
#include <map>
#include <numbers>
#include <set>

#include "pipelines/vantrel_blade_filter_selection_2taps_variants.h"
#include "pipelines/vantrel_blade_inference_with_filter_index_fs11_variants.h"
#include "pipelines/vantrel_blade_inference_with_filter_index_fs3_variants.h"
#include "pipelines/vantrel_blade_inference_with_filter_index_fs5_variants.h"
#include "pipelines/vantrel_blade_inference_with_filter_index_fs7_variants.h"
#include "pipelines/vantrel_blade_inference_with_filter_index_fs9_variants.h"
#include "pipelines/vantrel_blade_multiscale_filter_selection_2taps_quadruple_snrbuckets_soebuckets_variants.h"
#include "pipelines/vantrel_blade_multiscale_filter_selection_2taps_quadruple_snrbuckets_variants.h"
#include "pipelines/vantrel_blade_multiscale_filter_selection_2taps_quadruple_soebuckets_variants.h"
#include "pipelines/vantrel_blade_multiscale_filter_selection_2taps_quadruple_variants.h"
#include "pipelines/vantrel_blade_multiscale_filter_selection_2taps_snrbuckets_variants.h"
#include "pipelines/vantrel_blade_multiscale_filter_selection_2taps_variants.h"
#include "pipelines/vantrel_blade_multiscale_inference_with_filter_index_ifs11_gfs3_variants.h"
#include "pipelines/vantrel_blade_multiscale_inference_with_filter_index_ifs3_gfs3_variants.h"
#include "pipelines/vantrel_blade_multiscale_inference_with_filter_index_ifs5_gfs3_variants.h"
#include "pipelines/vantrel_blade_multiscale_inference_with_filter_index_ifs7_gfs3_variants.h"
#include "pipelines/vantrel_blade_multiscale_inference_with_filter_index_ifs9_gfs3_variants.h"
#include "tests/pipelines/images.h"

namespace pipelines {
namespace {

using Pixels = Image<std::uint16_t>;
using Numbers = Image<std::uint16_t, 2>;

// Both regions use the same coordinates, so an output may be a tile within a larger input. Its
// neighbourhoods then reach real pixels rather than repeated edges.
struct Case {
    Region input, output;
};

constexpr Case cases[] = {
    {regions[0], regions[0]},
    {regions[1], regions[1]},
    {regions[2], regions[2]},
    {regions[3], regions[3]},
    {{"", -20, -13, 300, 70}, {"a tile at an odd origin", -7, -3, 271, 37}},
    // If the work-groups grew with the image, a device would refuse the next two.
    {{"", 0, 0, 2, 5000}, {"tall", 0, 0, 2, 5000}},
    {{"", 0, 0, 5000, 2}, {"wide", 0, 0, 5000, 2}},
    {{"", 0, 0, 40, 40}, {"one pixel inside", 21, 17, 1, 1}},
};

/// Noisy waves in all directions, from bright to black.
Pixels make_picture(const Region& region, int channels = 3) {
    Pixels picture = region.make_image<std::uint16_t>(channels);
    std::mt19937 random(static_cast<unsigned>(region.width));
    picture.for_each_element([&](int x, int y, int c) {
        // The cosine is below -0.7 in places, which leaves truly black areas for the branches that
        // avoid dividing by 0. The brightest value is 1.7 * 18000 * (1 + 0.6 + 0.495), about
        // 64107, so the conversion to 16 bits does not overflow.
        const double light = std::max(std::cos(x / 23.0 + y / 31.0) + 0.7, 0.0) * 18000 / (c + 1);
        const double waves = std::sin((x * x + 3 * y * y) / 150.0 + c);
        picture(x, y, c) =
            static_cast<std::uint16_t>(light * (1 + 0.6 * waves + static_cast<double>(random() % 100) / 200));
    });
    picture.set_host_dirty();
    return picture;
}

// The shift rounds down for negative origins as well: -13 >> 1 is -7, while -13 / 2 would be -6.
// The lookups shift pixel coordinates in the same way, so both must change together. An input 9
// wide gets a guide 4 wide, and its last column then reads the guide's repeated edge.
Pixels make_guide(const Region& input, int channels = 3) {
    return make_picture({"", input.x >> 1, input.y >> 1, std::max(input.width / 2, 1), std::max(input.height / 2, 1)},
                        channels);
}

Numbers make_numbers(const Region& region) {
    Numbers numbers(region.width, region.height);
    numbers.set_min(region.x, region.y);
    return numbers;
}

int inside(const Pixels& image, int axis, int position) {
    return std::clamp(position, image.dim(axis).min(), image.dim(axis).max());
}

double at(const Pixels& image, int x, int y, int c) { return image(inside(image, 0, x), inside(image, 1, y), c); }

// Inference

constexpr int filter_count = 7;

/// Some sums fall below 0 and some above 65535.
Image<float> make_bank(int size) {
    Image<float> bank(size, size, filter_count);
    // Dividing by `size` keeps the spread of the results similar for all filter sizes, as a filter
    // has size * size weights.
    fill_randomly(bank, [&](auto& random) { return std::uniform_real_distribution{-2.0, 2.2}(random) / size; });
    return bank;
}

// The window is centred on the pixel: size 5 covers x - 2 to x + 2. Numbers past the end of the
// bank use its last filter, so 7 and 65535 both mean filter 6.
double filtered(const Pixels& image, const Image<float>& bank, int number, int x, int y, int c) {
    const int size = bank.width();
    double sum = 0;
    for (int j = 0; j < size; j++) {
        for (int i = 0; i < size; i++) {
            sum += bank(i, j, std::min(number, filter_count - 1)) * at(image, x + i - size / 2, y + j - size / 2, c);
        }
    }
    return sum;
}

TEST(BladeInference, applies_each_pixels_filter) {
    // The pipelines for different filter sizes have the same signature, so one variant type can
    // hold them all. The number of channels varies along with the size to cover 1, 3 and 4.
    const struct {
        int size, channels;
        std::vector<Variant<decltype(vantrel_blade_inference_with_filter_index_fs3_cpu)>> single_scale;
        std::vector<Variant<decltype(vantrel_blade_multiscale_inference_with_filter_index_ifs3_gfs3_cpu)>> multiscale;
    } configurations[] = {
        {3, 4, testable(vantrel_blade_inference_with_filter_index_fs3_variants),
         testable(vantrel_blade_multiscale_inference_with_filter_index_ifs3_gfs3_variants)},
        {5, 1, testable(vantrel_blade_inference_with_filter_index_fs5_variants),
         testable(vantrel_blade_multiscale_inference_with_filter_index_ifs5_gfs3_variants)},
        {7, 3, testable(vantrel_blade_inference_with_filter_index_fs7_variants),
         testable(vantrel_blade_multiscale_inference_with_filter_index_ifs7_gfs3_variants)},
        {9, 3, testable(vantrel_blade_inference_with_filter_index_fs9_variants),
         testable(vantrel_blade_multiscale_inference_with_filter_index_ifs9_gfs3_variants)},
        {11, 3, testable(vantrel_blade_inference_with_filter_index_fs11_variants),
         testable(vantrel_blade_multiscale_inference_with_filter_index_ifs11_gfs3_variants)},
    };
    for (const auto& configuration : configurations) {
        for (const Case& c : cases) {
            Pixels input = make_picture(c.input, configuration.channels),
                   guide = make_guide(c.input, configuration.channels);
            Image<float> bank = make_bank(configuration.size), guide_bank = make_bank(3);
            Numbers numbers = make_numbers(c.output);
            // About one number in ten is 65535, the others run from 0 to 7. Both 7 and 65535 lie
            // past the last filter, so the limit on numbers is tested as well.
            fill_randomly(numbers,
                          [](auto& random) { return random() % 10 == 0 ? 65535 : random() % (filter_count + 1); });

            // Both kinds of pipeline share this comparison, and `run` hides their different
            // arguments. A failed ASSERT_EQ leaves only this lambda, so the remaining variants are
            // still tried.
            const auto check = [&](std::string_view variant, bool is_guided, const auto& run) {
                SCOPED_TRACE(testing::Message()
                             << configuration.size << ' ' << is_guided << ' ' << variant << ' ' << c.output.name);
                Pixels output = c.output.make_image<std::uint16_t>(configuration.channels);
                ASSERT_EQ(run(output), 0);
                expect_elements(output, 1, [&](int x, int y, int channel) {
                    double sum = filtered(input, bank, numbers(x, y), x, y, channel);
                    // The guide's filter is chosen by the number of the full-size pixel, so the
                    // four pixels that share a guide position may filter it differently.
                    if (is_guided) sum += filtered(guide, guide_bank, numbers(x, y), x >> 1, y >> 1, channel);
                    // The two sums are added first and limited once. Limiting each on its own
                    // would differ when one is negative and the other too large.
                    return std::floor(std::clamp(sum, 0.0, 65535.0));
                });
            };
            for (const auto& variant : configuration.single_scale) {
                check(variant.name, false, [&](Pixels& output) { return variant.run(input, numbers, bank, output); });
            }
            for (const auto& variant : configuration.multiscale) {
                check(variant.name, true,
                      [&](Pixels& output) { return variant.run(input, guide, bank, guide_bank, numbers, output); });
            }
        }
    }
}

TEST(BladeInference, refuses_buffers_that_do_not_fit) {
    constexpr Region region{"", 0, 0, 9, 9};
    const auto run = [&](Pixels input, Image<float> bank, Image<float> guide_bank, Numbers numbers) {
        // The numbers come without contents, so they are set to a valid filter before the pipeline
        // reads them.
        numbers.fill(0);
        return vantrel_blade_multiscale_inference_with_filter_index_ifs5_gfs3(
            input, make_guide(region), bank, guide_bank, numbers, region.make_image<std::uint16_t>(3));
    };
    const Pixels input = make_picture(region);
    // The first call shows that the arguments fit. Each later one changes a single argument: two
    // channels beside a guide with three, a 7 x 7 bank for a 5 x 5 pipeline, a guide bank with 3
    // filters beside one with 7, and numbers that lack the last row.
    EXPECT_EQ(run(input, make_bank(5), make_bank(3), make_numbers(region)), 0);
    EXPECT_NE(run(make_picture(region, 2), make_bank(5), make_bank(3), make_numbers(region)), 0);
    EXPECT_NE(run(input, make_bank(7), make_bank(3), make_numbers(region)), 0);
    EXPECT_NE(run(input, make_bank(5), make_bank(3).cropped(2, 0, 3), make_numbers(region)), 0);
    EXPECT_NE(run(input, make_bank(5), make_bank(3), make_numbers({"", 0, 0, 9, 8})), 0);
}

// Selection

using Tensor = std::array<double, 3>;
using TensorField = std::function<Tensor(int x, int y)>;

// Splits the values from `min` to `max` into `count` equal buckets; Digit::of puts values outside
// into the first or last one.
struct Range {
    int count;
    float min, max;
};

constexpr int orientations = 5;
// The pipelines receive only the maximum of `soes`, whereas Digit::of uses both ends. The minimum
// therefore cannot be changed here on its own.
constexpr Range strengths{6, 0.05f, 2}, coherences{3, 0.1f, 0.9f}, snrs{4, 1, 12}, soes{3, -1.5f, 1.5f};
constexpr std::array tap_weights{2.0f, 3.0f};
constexpr float noise_amplitude = 0.03f;

// Differences run along the diagonals: d = 0 takes the upper right pixel minus the lower left one,
// d = 1 the lower right minus the upper left. Four such 2 x 2 blocks around the pixel are added
// with products of the taps, which for taps 2 and 3 are 4, 6, 6 and 9.
double gradient(const Pixels& image, int x, int y, int c, int d, std::array<float, 2> taps) {
    double sum = 0;
    for (const int j : {0, 1}) {
        for (const int i : {0, 1}) {
            // Stopping one short of the last column keeps a + 1 inside the image. If there is only
            // one column, `inside` raises the position back to it and `at` reads that column for
            // both sides.
            const int a = inside(image, 0, std::min(x - 1 + i, image.dim(0).max() - 1));
            const int b = inside(image, 1, std::min(y - 1 + j, image.dim(1).max() - 1));
            sum += (i ? taps[1] : taps[0]) * (j ? taps[1] : taps[0]) *
                   (at(image, a + 1, b + d, c) - at(image, a, b + 1 - d, c));
        }
    }
    return sum;
}

// Sums five columns and 2 * vertical_radius + 1 rows, so a radius of 0 stays within one row. The
// centre is moved inside first, which gives a position beyond the edge the same sum as the edge
// pixel.
double box_sum(const Pixels& image, int x, int y, int c, int vertical_radius) {
    double sum = 0;
    for (int j = -vertical_radius; j <= vertical_radius; j++) {
        for (int i = -2; i <= 2; i++) sum += at(image, inside(image, 0, x) + i, inside(image, 1, y) + j, c);
    }
    return sum;
}

// A tensor is a symmetric 2 x 2 matrix stored as three numbers: first * first, first * second and
// second * second. Adding up squares keeps opposite gradients from cancelling each other.
void add_gradient(Tensor& tensor, double weight, double first, double second) {
    tensor = {tensor[0] + weight * first * first, tensor[1] + weight * first * second,
              tensor[2] + weight * second * second};
}

// Keeps each result for later calls. Smoothing asks for the same positions again and again:
// without this, one pixel under five weights would evaluate the field 5 * 5 = 25 times. The map
// belongs to the returned function, and a copy of that function goes on with its own map.
TensorField remembered(TensorField field) {
    return [field, known = std::map<std::pair<int, int>, Tensor>{}](int x, int y) mutable {
        const auto [entry, is_new] = known.try_emplace({x, y});
        if (is_new) entry->second = field(x, y);
        return entry->second;
    };
}

// Blurs along x, then along y. The weights must be odd in number to be centred, and they are not
// scaled to a sum of 1: 0.1, 0.4, 1, 0.4, 0.1 add up to 2, so both passes multiply a constant
// field by 4. The ranges for strengths apply to these enlarged values.
TensorField smoothed(const TensorField& field, const std::vector<double>& weights) {
    const auto pass = [&](const TensorField& source, int step_x, int step_y) {
        // Source and weights are captured by copy, because the field is returned and used after
        // the caller's list of weights is gone.
        return remembered([=](int x, int y) {
            Tensor sum{};
            for (int i = -static_cast<int>(weights.size() / 2); const double weight : weights) {
                const Tensor tensor = source(x + i * step_x, y + i * step_y);
                for (std::size_t j = 0; j < 3; j++) sum[j] += weight * tensor[j];
                i++;
            }
            return sum;
        });
    };
    return pass(pass(remembered(field), 1, 0), 0, 1);
}

struct Structure {
    // `spread` is the difference between the tensor's two eigenvalues, and `larger` and `smaller`
    // are their square roots. For (1, 0, 4) the spread is 3, the roots are 2 and 1, the strength
    // is 1 and the coherence 1 / 3.
    explicit Structure(const Tensor& t) : spread(std::hypot(t[0] - t[2], 2 * t[1])) {
        // Rounding can push the smaller eigenvalue just below 0, where the root would not be a
        // number.
        const double larger = std::sqrt((t[0] + t[2] + spread) / 2),
                     smaller = std::sqrt(std::max(t[0] + t[2] - spread, 0.0) / 2);
        strength = larger - smaller;
        // A tensor of zeros, as in black or flat areas, has no direction and gets coherence 0
        // instead of 0 / 0.
        coherence = larger > 0 ? strength / (larger + smaller) : 0;
        // The direction belongs to the larger eigenvalue. As spread is at least |t[0] - t[2]|, the
        // first argument is not negative beyond rounding, so angles cover only the half turn from
        // 0 to pi. For (1, 0, 4) it is atan2(6, 0) = pi / 2.
        angle = std::atan2(t[2] - t[0] + spread, 2 * t[1]);
    }
    double spread, strength, coherence, angle;
};

/// A digit of a filter's number, before it is rounded down.
struct Digit {
    int count;
    double position;

    static Digit of(double value, const Range& range) {
        // A coherence of 0.5 gives (0.5 - 0.1) / 0.8 * 3 = 1.5 and thus digit 1. Limiting to half
        // a bucket from either end keeps the tolerance in `allows` from stepping out of the range.
        return {range.count,
                std::clamp((value - range.min) / (range.max - range.min) * range.count, 0.5, range.count - 0.5)};
    }

    // Accepts both neighbours if the position is within 0.005 of a border, as single precision may
    // fall on either side: 3.0 allows 2 and 3. The remainder matters for orientations, where 5.0
    // allows 4 and 0.
    bool allows(int value) const {
        constexpr double rounding = 0.005;
        return value == static_cast<int>(position - rounding) % count ||
               value == static_cast<int>(position + rounding) % count;
    }
};

// The most significant digit comes first. Orientations round to the nearest and wrap around: an
// angle of pi gives 5.5, whose digit 5 % 5 = 0 is also that of angle 0.
std::vector<Digit> structure_digits(const Structure& structure) {
    return {{orientations, structure.angle / std::numbers::pi * orientations + 0.5},
            Digit::of(structure.strength, strengths),
            Digit::of(structure.coherence, coherences)};
}

// Compares the numbers digit by digit, so that a pixel near a border may take either side. Digits
// are read from the last one, which has place 1. With 5 orientations, 6 strengths and 3
// coherences, the digits 2, 4, 1 make 2 * 18 + 4 * 3 + 1 = 49.
template <typename Variants, typename Run, typename Digits>
void expect_numbers(const Region& region, const Variants& variants, const Run& run, const Digits& digits_at) {
    for (const auto& variant : variants) {
        SCOPED_TRACE(testing::Message() << variant.name << ' ' << region.name);
        Numbers numbers = make_numbers(region);
        ASSERT_EQ(run(variant.run, numbers), 0);
        expect_elements(numbers, 0, [&](int x, int y) {
            const std::vector<Digit> digits = digits_at(x, y);
            int expected = 0, place = 1;
            for (auto digit = digits.rbegin(); digit != digits.rend(); place *= digit->count, ++digit) {
                const int found = numbers(x, y) / place % digit->count;
                // An allowed digit is taken over as found and any other is replaced by the
                // reference's own. The rebuilt number therefore equals the found one exactly when
                // every digit is allowed and nothing is left above the highest place, which makes
                // a tolerance of 0 possible.
                expected += place * (digit->allows(found) ? found : static_cast<int>(digit->position) % digit->count);
            }
            return expected;
        });
        // A large picture must need many different filters.
        if (std::min(region.width, region.height) > 30) {
            EXPECT_GT(std::set(numbers.begin(), numbers.end()).size(), 30u);
        }
    }
}

Image<float, 1> make_tap_weights() {
    Image<float, 1> buffer(2);
    std::ranges::copy(tap_weights, buffer.data());
    buffer.set_host_dirty();
    return buffer;
}

TEST(BladeFilterSelection, sorts_the_pixels_of_one_image) {
    for (const Case& test : cases) {
        Pixels input = make_picture(test.input);
        // The field refers to `input`, which must stay unchanged while it is in use. It is made
        // once per case, so the tensors it remembers serve all variants.
        const TensorField tensors = smoothed(
            [&](int x, int y) {
                x = inside(input, 0, x);
                y = inside(input, 1, y);
                Tensor tensor{};
                for (int c = 0; c < 3; c++) {
                    const double brightness = box_sum(input, x, y, c, 0);
                    // A channel that is black around the pixel adds nothing, since its weight
                    // would be 1 / 0. Otherwise dividing by the squared brightness cancels the
                    // exposure: doubling all pixels makes the products of gradients four times as
                    // large, and the divisor too.
                    if (brightness == 0) continue;
                    add_gradient(tensor, 1 / (brightness * brightness), gradient(input, x, y, c, 0, tap_weights),
                                 gradient(input, x, y, c, 1, tap_weights));
                }
                return tensor;
            },
            {0.1, 0.4, 1, 0.4, 0.1});
        const auto run = [&](auto* pipeline, Numbers& numbers) {
            return pipeline(input, make_tap_weights(), orientations, strengths.count, strengths.min, strengths.max,
                            coherences.count, coherences.min, coherences.max, numbers);
        };
        expect_numbers(test.output, testable(vantrel_blade_filter_selection_2taps_variants), run,
                       [&](int x, int y) { return structure_digits(Structure(tensors(x, y))); });
    }
}

/// The guide's signal-to-noise ratio in each channel, for a pixel of the input.
std::array<double, 3> guide_snrs(const Pixels& guide, int x, int y) {
    // The mean of 5 x 5 guide pixels over the noise level 65535 * 0.03, about 1966. A mean of 3932
    // thus has a ratio of 2.
    const auto snr = [&](int c) { return box_sum(guide, x >> 1, y >> 1, c, 2) / (25 * 65535.0 * noise_amplitude); };
    return {snr(0), snr(1), snr(2)};
}

Tensor merged_tensor(const Pixels& input, const Pixels& guide, bool weighs_channels, int x, int y) {
    const auto snr = guide_snrs(guide, x, y);
    // Undoes the division in guide_snrs to get back the sum of the brightest channel. All channels
    // are divided by this same value, so a dark channel's noise is not blown up by its own small
    // brightness.
    const double brightest = std::ranges::max(snr) * 25 * 65535.0 * noise_amplitude;
    Tensor tensor{};
    // If the guide is black here, the tensor stays 0. The same condition keeps the sum of the
    // three ratios from being 0 below.
    for (int c = 0; c < 3 && brightest > 0; c++) {
        const double own = snr[static_cast<std::size_t>(c)];
        const auto merged = [&](int d) {
            // The cleaner the signal, the more the input's own gradient counts: a ratio of 1 mixes
            // both equally, 3 takes three quarters from the input, and 0 relies on the guide
            // alone.
            return std::lerp(gradient(guide, x >> 1, y >> 1, c, d, {1, 1}), gradient(input, x, y, c, d, tap_weights),
                             own / (own + 1));
        };
        add_gradient(tensor, (weighs_channels ? own / (snr[0] + snr[1] + snr[2]) : 1) / (brightest * brightest),
                     merged(0), merged(1));
    }
    return tensor;
}

double soe(const TensorField& tensors, int x, int y) {
    const auto strength = [&](int i, int j) { return Structure(tensors(x + i, y + j)).strength; };
    double anti_diagonal = 0, diagonal = 0;
    // Goes through the four 2 x 2 blocks that contain the pixel and adds up how the strength
    // changes along each diagonal, in the same directions as `gradient`. Where the strength is
    // constant, both sums are 0.
    for (const int j : {-1, 0}) {
        for (const int i : {-1, 0}) {
            anti_diagonal += strength(i + 1, j) - strength(i, j + 1);
            diagonal += strength(i + 1, j + 1) - strength(i, j);
        }
    }
    const Tensor t = tensors(x, y);
    return anti_diagonal * t[1] * 2 + diagonal + Structure(t).spread + t[2] - t[0];
}

TEST(BladeFilterSelection, sorts_the_pixels_of_a_level_with_its_guide) {
    // The flags say which extra digits a pipeline appends; `snr` also makes the tensor weigh
    // channels by their ratios. All six share one signature.
    const struct {
        bool quadruple, snr, soe;
        std::vector<Variant<decltype(vantrel_blade_multiscale_filter_selection_2taps_cpu)>> variants;
    } configurations[] = {
        {false, false, false, testable(vantrel_blade_multiscale_filter_selection_2taps_variants)},
        {false, true, false, testable(vantrel_blade_multiscale_filter_selection_2taps_snrbuckets_variants)},
        {true, false, false, testable(vantrel_blade_multiscale_filter_selection_2taps_quadruple_variants)},
        {true, true, false, testable(vantrel_blade_multiscale_filter_selection_2taps_quadruple_snrbuckets_variants)},
        {true, false, true, testable(vantrel_blade_multiscale_filter_selection_2taps_quadruple_soebuckets_variants)},
        {true, true, true,
         testable(vantrel_blade_multiscale_filter_selection_2taps_quadruple_snrbuckets_soebuckets_variants)},
    };
    for (const auto& configuration : configurations) {
        SCOPED_TRACE(testing::Message() << configuration.quadruple << configuration.snr << configuration.soe);
        for (const Case& test : cases) {
            Pixels input = make_picture(test.input), guide = make_guide(test.input);
            const TensorField tensors =
                smoothed([&](int x, int y) { return merged_tensor(input, guide, configuration.snr, x, y); },
                         {0.1, 0.3, 0.7, 1, 0.7, 0.3, 0.1});
            // Every pipeline gets the full list of arguments, including ranges for digits that its
            // configuration does not check.
            const auto run = [&](auto* pipeline, Numbers& numbers) {
                return pipeline(input, guide, make_tap_weights(), orientations, strengths.count, strengths.min,
                                strengths.max, coherences.count, coherences.min, coherences.max, snrs.count, snrs.min,
                                snrs.max, soes.count, soes.max, noise_amplitude, numbers);
            };
            expect_numbers(test.output, configuration.variants, run, [&](int x, int y) {
                // Further digits go to the end and so become the least significant ones. Their
                // order here is part of the expected number.
                std::vector<Digit> digits = structure_digits(Structure(tensors(x, y)));
                // The place within a 2 x 2 block, from 0 to 3, also for negative coordinates.
                // Adding 0.5 puts it in the middle of its bucket, so the tolerance admits no other
                // digit.
                if (configuration.quadruple) digits.push_back({4, 2 * (y & 1) + (x & 1) + 0.5});
                if (configuration.snr) {
                    const auto [r, g, b] = guide_snrs(guide, x, y);
                    // The mean of the ratios, each weighted by itself, so that bright channels
                    // dominate: 3, 1 and 0 give 10 / 4 = 2.5. A black guide counts as 0 and falls
                    // into the first bucket.
                    digits.push_back(Digit::of(r + g + b > 0 ? (r * r + g * g + b * b) / (r + g + b) : 0, snrs));
                }
                if (configuration.soe) digits.push_back(Digit::of(soe(tensors, x, y), soes));
                return digits;
            });
        }
    }
}

}  // namespace
}  // namespace pipelines
