#include <array>

#include "pipelines/vantrel_convert_RGB16_to_Y12CoCg10_variants.h"
#include "pipelines/vantrel_convert_RGB16_to_Y16CoCg8_variants.h"
#include "pipelines/vantrel_interleave_rgb16_insert_alpha_variants.h"
#include "tests/pipelines/images.h"

namespace {

using pipelines::expect_elements;
using pipelines::Region;
using Image = pipelines::Image<std::uint16_t>;

Image noise(const Region& region) {
    auto image = region.make_image<std::uint16_t>(3);
    pipelines::fill_randomly(image, [](auto& random) { return random() % 65536; });
    return image;
}

TEST(interleave_rgba, keeps_the_colours_and_sets_alpha_to_0) {
    for (const auto& region : pipelines::regions) {
        auto input = noise(region);
        for (const auto& variant : pipelines::testable(vantrel_interleave_rgb16_insert_alpha_variants)) {
            SCOPED_TRACE(testing::Message() << region.name << ", " << variant.name);
            auto output = Image::make_interleaved(region.width, region.height, 4);
            output.set_min(region.x, region.y);
            output.fill(1);
            ASSERT_EQ(variant.run(input, output), 0);
            expect_elements(output, 0, [&](int x, int y, int c) { return c < 3 ? input(x, y, c) : 0; });
        }
    }
}

struct Format {
    int chroma_bits;

    /// What a shader makes of a texel.
    std::array<double, 3> decode(std::uint32_t word) const {
        const double chroma_max = (1 << chroma_bits) - 1;
        const std::uint32_t mask = (1u << chroma_bits) - 1;
        const double luma = (word >> (2 * chroma_bits)) / static_cast<double>((1 << (32 - 2 * chroma_bits)) - 1);
        // The middle code stands for 0.
        const double middle = (1 << (chroma_bits - 1)) - 1;
        const double cg = ((word >> chroma_bits & mask) - middle) / chroma_max * 2 * luma;
        const double co = ((word & mask) - middle) / chroma_max * 4 * 2 * luma;
        return {luma - cg + co / 2, luma + cg, luma - cg - co / 2};
    }
};

template <typename Variants>
void expect_packed(const Variants& variants, Format format, double tolerance) {
    for (const auto& region : pipelines::regions) {
        auto input = noise(region);
        for (const auto& variant : pipelines::testable(variants)) {
            SCOPED_TRACE(testing::Message() << region.name << ", " << variant.name);
            Halide::Runtime::Buffer<std::uint32_t, 2> output(region.width, region.height);
            output.set_min(region.x, region.y);
            ASSERT_EQ(variant.run(input, output), 0);
            output.copy_to_host();
            double worst = 0;
            output.for_each_element([&](int x, int y) {
                const auto color = format.decode(output(x, y));
                for (int c = 0; c < 3; ++c) {
                    worst = std::max(worst, std::abs(color[static_cast<std::size_t>(c)] - input(x, y, c) / 65535.0));
                }
            });
            EXPECT_LT(worst, tolerance);
        }
    }
}

// Packing rounds each chroma code up, by less than 1. In `decode`, this changes `cg` by less than 2 / chroma_max, and
// `co / 2` by less than 4 / chroma_max. The tolerances are the sum of both.
TEST(pack_luma_chroma, decodes_to_the_same_colours) {
    expect_packed(vantrel_convert_RGB16_to_Y16CoCg8_variants, {.chroma_bits = 8}, 6.0 / 255);
    expect_packed(vantrel_convert_RGB16_to_Y12CoCg10_variants, {.chroma_bits = 10}, 6.0 / 1023);
}

TEST(pack_luma_chroma, gives_fixed_words_for_pure_colours) {
    const struct {
        const char* name;
        std::uint16_t red, green, blue;
        std::uint32_t word_8, word_10;
    } cases[] = {
        {"black", 0, 0, 0, 0x00007F7F, 0x0007FDFF},    {"white", 65535, 65535, 65535, 0xFFFF7F7F, 0xFFF7FDFF},
        {"red", 65535, 0, 0, 0x400000FF, 0x400003FF},  {"green", 0, 65535, 0, 0x8000FF7F, 0x7FFFFDFF},
        {"blue", 0, 0, 65535, 0x40000000, 0x40000000},
    };
    const auto pack = [](const auto& variant, std::uint16_t red, std::uint16_t green, std::uint16_t blue) {
        Image pixel(1, 1, 3);
        pixel(0, 0, 0) = red;
        pixel(0, 0, 1) = green;
        pixel(0, 0, 2) = blue;
        pixel.set_host_dirty();
        Halide::Runtime::Buffer<std::uint32_t, 2> word(1, 1);
        EXPECT_EQ(variant.run(pixel, word), 0);
        word.copy_to_host();
        return word(0, 0);
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        for (const auto& variant : pipelines::testable(vantrel_convert_RGB16_to_Y16CoCg8_variants)) {
            EXPECT_EQ(pack(variant, c.red, c.green, c.blue), c.word_8) << variant.name;
        }
        for (const auto& variant : pipelines::testable(vantrel_convert_RGB16_to_Y12CoCg10_variants)) {
            EXPECT_EQ(pack(variant, c.red, c.green, c.blue), c.word_10) << variant.name;
        }
    }
}

}  // namespace
