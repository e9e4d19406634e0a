#include "pipelines/vantrel_halve_mosaic_photo_variants.h"
#include "pipelines/vantrel_halve_photo_variants.h"
#include "tests/pipelines/images.h"

namespace {

using pipelines::expect_elements;
using Photo = pipelines::Image<std::uint16_t>;

constexpr int white = 60000;
constexpr std::uint16_t neutral[] = {30000, 60000, 40000};

constexpr struct { int width, height; } sizes[] = {{1, 1}, {1, 75}, {75, 1}, {128, 130}, {131, 67}};

/// Half of the samples are clipped.
Photo burnt_noise(int width, int height) {
    Photo photo(width, height, 3);
    pipelines::fill_randomly(photo, [](auto& random) { return std::min<long>(random() % (2 * white), white); });
    return photo;
}

Photo half_of(const Photo& photo) { return Photo(std::max(photo.width() / 2, 1), std::max(photo.height() / 2, 1), 3); }

int at(const Photo& photo, int x, int y, int c) {
    return photo(std::clamp(x, 0, photo.width() - 1), std::clamp(y, 0, photo.height() - 1), c);
}

std::array<int, 4> block(const Photo& photo, int x, int y, int c) {
    return {at(photo, 2 * x, 2 * y, c), at(photo, 2 * x + 1, 2 * y, c), at(photo, 2 * x, 2 * y + 1, c),
            at(photo, 2 * x + 1, 2 * y + 1, c)};
}

int mean_up_to(const std::array<int, 4>& values, int limit) {
    int sum = 0;
    for (const int value : values) sum += std::min(value, limit);
    return sum / 4;
}

TEST(HalvePhoto, holds_partly_clipped_pixels_to_neutral) {
    for (const auto& [width, height] : sizes) {
        Photo photo = burnt_noise(width, height);
        for (const auto& variant : pipelines::testable(vantrel_halve_photo_variants)) {
            SCOPED_TRACE(testing::Message() << width << " x " << height << ", " << variant.name);
            Photo half = half_of(photo);
            // Half a step more, so that no threshold lies on a whole number.
            ASSERT_EQ(variant.run(photo, neutral[0], neutral[1], neutral[2], white + 0.5F, half), 0);
            expect_elements(half, 0, [&](int x, int y, int c) {
                const auto [darkest, brightest] = std::ranges::minmax(block(photo, x, y, 1));
                const auto values = block(photo, x, y, c);
                const bool partly_clipped = brightest >= white * 96 / 100 && darkest < white * 99 / 100;
                return mean_up_to(values, partly_clipped ? std::max<int>(neutral[c], std::ranges::min(values)) : white);
            });
        }
    }
}

TEST(HalvePhoto, takes_red_and_blue_of_a_mosaic_from_their_sites) {
    for (const auto& [width, height] : sizes) {
        Photo photo = burnt_noise(width, height);
        const auto kept = [&](int x, int y, int c) {
            const int around = std::min(
                {at(photo, x - 2, y, c), at(photo, x + 2, y, c), at(photo, x, y - 2, c), at(photo, x, y + 2, c)});
            return std::min(at(photo, x, y, c), std::max<int>(neutral[c], around));
        };
        for (int red = 0; red < 4; ++red) {
            for (const auto& variant : pipelines::testable(vantrel_halve_mosaic_photo_variants)) {
                SCOPED_TRACE(testing::Message() << width << " x " << height << ", red " << red << ", " << variant.name);
                Photo half = half_of(photo);
                ASSERT_EQ(variant.run(photo, neutral[0], neutral[1], neutral[2], red % 2, red / 2, half), 0);
                expect_elements(half, 0, [&](int x, int y, int c) {
                    if (c == 1) return mean_up_to(block(photo, x, y, c), white);
                    // The site within the four pixels, and the nearest ones outside.
                    const int site = c == 0 ? red : 3 - red;
                    const int near_x = 2 * x + site % 2, far_x = near_x + (site % 2 == 0 ? 2 : -2);
                    const int near_y = 2 * y + site / 2, far_y = near_y + (site / 2 == 0 ? 2 : -2);
                    return (9 * kept(near_x, near_y, c) + 3 * kept(far_x, near_y, c) + 3 * kept(near_x, far_y, c) +
                            kept(far_x, far_y, c)) /
                           16;
                });
            }
        }
    }
}

}  // namespace
