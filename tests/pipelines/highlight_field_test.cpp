#include <array>
#include <limits>

#include "pipelines/vantrel_connectivity_map_variants.h"
#include "pipelines/vantrel_connectivity_mipmapper_variants.h"
#include "pipelines/vantrel_field_gauss_seidel_variants.h"
#include "pipelines/vantrel_field_mipmapper_variants.h"
#include "pipelines/vantrel_field_upsampler_variants.h"
#include "pipelines/vantrel_highlight_ratio_extractor_variants.h"
#include "tests/pipelines/images.h"

namespace {

using pipelines::expect_elements;
using pipelines::fill_randomly;
using pipelines::Image;
using pipelines::Region;

constexpr double unknown = std::numeric_limits<double>::quiet_NaN();

/// Runs `check(variant, region)` for all variants and regions.
template <typename Variants, typename Check>
void for_each_variant(const Variants& variants, const Check& check) {
    for (const auto& region : pipelines::regions) {
        for (const auto& variant : pipelines::testable(variants)) {
            SCOPED_TRACE(testing::Message() << region.name << ", " << variant.name);
            check(variant, region);
        }
    }
}

template <typename T>
double at_edge(const Image<T>& image, int x, int y, int c) {
    return image(std::clamp(x, image.dim(0).min(), image.dim(0).max()),
                 std::clamp(y, image.dim(1).min(), image.dim(1).max()), c);
}

/// Soft waves of colour with a little noise, which reach white in places.
Image<std::uint16_t> waves(const Region& region) {
    auto image = region.make_image<std::uint16_t>(3);
    std::mt19937 random(1);
    image.for_each_element([&](int x, int y, int c) {
        const double wave = 0.55 + 0.45 * std::sin(0.15 * x + 0.3 * c) * std::cos(0.1 * y);
        image(x, y, c) = static_cast<std::uint16_t>(65000 * wave + static_cast<double>(random() % 500));
    });
    image.set_host_dirty();
    return image;
}

/// A field with gaps in each of its ratios.
Image<float> patchy_field(const Region& region) {
    auto field = region.make_image<float>(4);
    fill_randomly(
        field, [](auto& random) { return random() % 3 == 0 ? unknown : static_cast<double>(random() % 1000) / 1000; });
    field.for_each_element([&](int x, int y, int c) {
        if (c == 3 && std::isnan(field(x, y, c))) field(x, y, c) = 0;
    });
    return field;
}

Image<std::uint8_t> random_links(const Region& region) {
    auto links = region.make_image<std::uint8_t>(2);
    fill_randomly(links, [](auto& random) { return random() % 256; });
    return links;
}

TEST(HighlightField, links_pixels_that_are_alike) {
    constexpr float norm = 1.1F / 65535;
    for_each_variant(vantrel_connectivity_map_variants, [](const auto& variant, const Region& region) {
        auto input = waves(region);
        auto links = region.make_image<std::uint8_t>(2);
        ASSERT_EQ(variant.run(input, norm, links), 0);
        const auto root = [&](int x, int y, int c) {
            return std::pow(std::min(at_edge(input, x, y, c) * norm, 1.0), 0.25);
        };
        // Rounding may take a result over a whole number, where it is cut off.
        expect_elements(links, 1, [&](int x, int y, int direction) {
            double difference = 0;
            for (int c = 0; c < 3; ++c) {
                const double neighbour = direction == 0 ? root(x + 1, y, c) : root(x, y + 1, c);
                difference += std::pow(neighbour - root(x, y, c), 2);
            }
            return std::floor(255 / (1 + 1000 * difference));
        });
    });
}

TEST(HighlightField, measures_colour_ratios_away_from_clipped_pixels) {
    constexpr float inverse_max = 1.1F / 65535;
    constexpr std::array<float, 3> luminance = {0.2F, 0.7F, 0.1F};
    for_each_variant(vantrel_highlight_ratio_extractor_variants, [&](const auto& variant, const Region& region) {
        auto input = waves(region);
        auto ratios = region.make_image<float>(4);
        ASSERT_EQ(variant.run(input, inverse_max, luminance[0], luminance[1], luminance[2], ratios), 0);

        const auto is_clipped = [&](int x, int y, int c) {
            double highest = 0;
            for (int i = 0; i < 9; ++i) highest = std::max(highest, at_edge(input, x - 1 + i % 3, y - 1 + i / 3, c));
            return highest * inverse_max >= 1;
        };
        const auto variance = [&](int x, int y, int c) {
            double sum = 0, squares = 0;
            for (int i = 0; i < 25; ++i) {
                const double value = at_edge(input, x - 2 + i % 5, y - 2 + i / 5, c) * inverse_max;
                sum += value;
                squares += value * value;
            }
            return squares / 25 - sum / 25 * sum / 25;
        };
        expect_elements(ratios, 1e-3, [&](int x, int y, int c) {
            const auto color = [&](int channel) { return input(x, y, channel) * static_cast<double>(inverse_max); };
            if (c < 3) {
                const int other = (c + 1) % 3;
                if (is_clipped(x, y, c) || is_clipped(x, y, other)) return unknown;
                return std::log(color(c) + 1e-6) - std::log(color(other) + 1e-6);
            }
            double brightness = std::max({color(0), color(1), color(2)}), worst_variance = 0;
            for (int i = 0; i < 3; ++i) {
                if (is_clipped(x, y, i)) return 0.0;
                brightness += luminance[static_cast<std::size_t>(i)] * color(i);
                worst_variance = std::max(worst_variance, variance(x, y, i));
            }
            return 100 * std::pow(std::max(brightness - 0.3, 0.0), 3) / (1 + 160 * worst_variance);
        });
    });
    auto pixel = waves(pipelines::regions[0]);
    Image<float> ratios(1, 1, 4);
    EXPECT_EQ(vantrel_highlight_ratio_extractor(pixel, inverse_max, 0.3F, 0, 0.7F, ratios),
              halide_error_code_requirement_failed);
}

TEST(HighlightField, halves_a_field_and_keeps_its_gaps) {
    for_each_variant(vantrel_field_mipmapper_variants, [](const auto& variant, const Region& region) {
        auto input = patchy_field(region.doubled());
        auto half = region.make_image<float>(4);
        ASSERT_EQ(variant.run(input, half), 0);
        expect_elements(half, 1e-6, [&](int x, int y, int c) {
            return (0.0 + input(2 * x, 2 * y, c) + input(2 * x + 1, 2 * y, c) + input(2 * x, 2 * y + 1, c) +
                    input(2 * x + 1, 2 * y + 1, c)) /
                   4;
        });
    });
}

TEST(HighlightField, halves_links_by_their_product) {
    for_each_variant(vantrel_connectivity_mipmapper_variants, [](const auto& variant, const Region& region) {
        auto input = random_links(region.doubled());
        auto half = region.make_image<std::uint8_t>(2);
        ASSERT_EQ(variant.run(input, half), 0);
        expect_elements(half, 1, [&](int x, int y, int c) {
            return std::floor(std::sqrt(1.0 * input(2 * x, 2 * y, c) * input(2 * x + 1, 2 * y, c) *
                                        input(2 * x, 2 * y + 1, c) * input(2 * x + 1, 2 * y + 1, c)) /
                              255);
        });
    });
}

TEST(HighlightField, doubles_a_field_and_keeps_its_gaps) {
    for_each_variant(vantrel_field_upsampler_variants, [](const auto& variant, const Region& region) {
        auto input = patchy_field(region);
        Region finer = region.doubled();
        // An odd size. The input has half of it, rounded down.
        finer.width++;
        finer.height++;
        auto output = finer.make_image<float>(4);
        ASSERT_EQ(variant.run(input, output), 0);
        expect_elements(output, 0, [&](int x, int y, int c) { return at_edge(input, x / 2, y / 2, c); });
    });
}

TEST(HighlightField, relaxes_towards_known_values_and_linked_neighbours) {
    constexpr float lambda = 3;
    constexpr std::uint8_t threshold = 120;
    for (const bool use_input : {false, true}) {
        SCOPED_TRACE(use_input);
        for_each_variant(vantrel_field_gauss_seidel_variants, [&](const auto& variant, const Region& region) {
            auto input = patchy_field(region);
            // Memory that nobody has written yet may hold anything.
            if (!use_input) fill_randomly(input, [](auto&) { return unknown; });
            auto knowns = patchy_field(region);
            auto links = random_links(region);
            auto output = region.make_image<float>(4);
            ASSERT_EQ(variant.run(use_input, input, knowns, lambda, links, threshold, output), 0);

            const auto link = [&](int x, int y, int direction) {
                const double strength = at_edge(links, x, y, direction);
                return strength < threshold ? 0 : strength / 255;
            };
            expect_elements(output, 1e-5, [&](int x, int y, int c) {
                const double trust = lambda * knowns(x, y, 3);
                double sum = 0, weights = 0, support = trust;
                const auto add = [&](double value, double weight) {
                    if (std::isnan(value)) return;
                    sum += value * weight;
                    weights += weight;
                };
                add(knowns(x, y, c), trust);
                if (use_input) {
                    const auto add_pixel = [&](int from_x, int from_y, double weight) {
                        add(at_edge(input, from_x, from_y, c), weight);
                        support += at_edge(input, from_x, from_y, 3) * weight;
                    };
                    add_pixel(x, y, 1);
                    add_pixel(x + 1, y, link(x, y, 0));
                    add_pixel(x - 1, y, link(x - 1, y, 0));
                    add_pixel(x, y + 1, link(x, y, 1));
                    add_pixel(x, y - 1, link(x, y - 1, 1));
                }
                if (c == 3) return support / (support + 1);
                return weights > 0 ? sum / weights : unknown;
            });
        });
    }
}

}  // namespace
