#include <HalideBuffer.h>
#include <gtest/gtest.h>

#include "pipelines/vantrel_copy_u16_3d_from_interleaved_variants.h"
#include "pipelines/vantrel_copy_u16_3d_to_interleaved_cpu_variants.h"

namespace {

using Image = Halide::Runtime::Buffer<std::uint16_t, 3>;

TEST(CopyInterleaved, every_variant_keeps_all_values) {
    const struct {
        int width, height, channels;
    } cases[] = {{1, 1, 3}, {7, 3, 3}, {33, 18, 4}, {100, 40, 3}, {50, 5, 5}, {65, 1, 1}};
    for (const auto& [width, height, channels] : cases) {
        Image planar(width, height, channels);
        auto interleaved = Image::make_interleaved(width, height, channels);
        planar.for_each_element([&](int x, int y, int c) {
            planar(x, y, c) = interleaved(x, y, c) = static_cast<std::uint16_t>(x * 331 + y * 77 + c * 20011);
        });
        const auto expect_copied = [&](const auto& variants, Image& from, const auto& make_empty) {
            from.set_host_dirty();
            for (const auto& variant : pipelines::testable(variants)) {
                SCOPED_TRACE(testing::Message()
                             << width << " x " << height << " x " << channels << ", " << variant.name);
                Image copy = make_empty();
                ASSERT_EQ(variant.run(from, copy), 0);
                copy.copy_to_host();
                int wrong = 0;
                copy.for_each_element([&](int x, int y, int c) { wrong += copy(x, y, c) != from(x, y, c); });
                EXPECT_EQ(wrong, 0);
            }
        };
        const auto empty_planar = [&] { return Image(width, height, channels); };
        const auto empty_interleaved = [&] { return Image::make_interleaved(width, height, channels); };
        expect_copied(vantrel_copy_u16_3d_from_interleaved_variants, interleaved, empty_planar);
        expect_copied(vantrel_copy_u16_3d_to_interleaved_cpu_variants, planar, empty_interleaved);
        if (channels == 4) {
            // LibRaw gives four values per pixel, of which three are copied.
            expect_copied(vantrel_copy_u16_3d_from_interleaved_cpu_variants, interleaved,
                          [&] { return Image(width, height, 3); });
        }
    }
}

}  // namespace
