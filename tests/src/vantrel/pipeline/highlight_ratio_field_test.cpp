#include "vantrel/pipeline/detail/highlight_ratio_field.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace vantrel::pipeline {
namespace {

using Photo = HalideBuffer<std::uint16_t, 3>;
using Field = HalideBuffer<float, 3>;
using Color = std::array<double, 3>;

constexpr Color lamp = {1, 0.8, 0.5};

/// `color_at(x, y)` clips at 1.
template <typename ColorAt>
Photo make_photo(int width, int height, const ColorAt& color_at) {
    Photo photo({width, height, 3});
    photo.allocate_host();
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            const Color color = color_at(x, y);
            for (int c = 0; c < 3; ++c) {
                photo(x, y, c) = static_cast<std::uint16_t>(std::min(color[static_cast<std::size_t>(c)], 1.0) * 65535);
            }
        }
    }
    photo.set_host_dirty();
    return photo;
}

Field solve(const Photo& photo) {
    auto field = solve_highlight_ratio_field(photo, {0.2F, 0.7F, 0.1F}, 1);
    EXPECT_TRUE(field);
    return std::move(*field);
}

TEST(HighlightRatioField, burnt_out_lamp_gets_the_colour_of_its_rim) {
    constexpr int width = 200, height = 150;
    const auto distance = [](int x, int y) { return std::hypot(x - width / 2, y - height / 2); };
    // The lamp is four times too bright in its middle, and stands before a ramp of grey.
    const auto photo = make_photo(width, height, [&](int x, int y) -> Color {
        const double grey = 0.1 + 0.2 * x / width;
        const double light = 4 * std::exp(-std::pow(distance(x, y) / 25, 2));
        return {grey + light * lamp[0], grey + light * lamp[1], grey + light * lamp[2]};
    });
    const Field field = solve(photo);

    // The first pixel outwards that has no clipped neighbour.
    int rim = width / 2;
    while (photo(rim - 1, height / 2, 0) > 63000) ++rim;
    int burnt_out = 0;
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            if (photo(x, y, 2) != 65535) continue;
            ++burnt_out;
            for (int c = 0; c < 3; ++c) ASSERT_NEAR(field(x, y, c), field(rim, height / 2, c), 0.05) << x << " " << y;
        }
    }
    EXPECT_GT(burnt_out, 1000);
    EXPECT_GT(field(rim, height / 2, 0), 0.1) << "The rim is grey.";
    EXPECT_NEAR(field(5, 5, 0), 0, 0.01) << "The lamp's colour has spread over the grey.";
}

TEST(HighlightRatioField, photos_of_any_size_have_one) {
    const struct { int width, height; } sizes[] = {{1, 1}, {3, 40}, {31, 500}, {32, 40}, {187, 66}};
    for (const auto& [width, height] : sizes) {
        SCOPED_TRACE(testing::Message() << width << " x " << height);
        // One colour all over, and one clipped pixel where there is room for it.
        const auto photo = make_photo(width, height, [&](int x, int y) -> Color {
            if (height > 1 && x == width / 2 && y == height / 2) return {1, 1, 1};
            return {lamp[0] / 2, lamp[1] / 2, lamp[2] / 2};
        });
        const Field field = solve(photo);
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x) {
                for (std::size_t c = 0; c < 3; ++c) {
                    ASSERT_NEAR(field(x, y, static_cast<int>(c)), std::log(lamp[c] / lamp[(c + 1) % 3]), 1e-3);
                }
            }
        }
    }
}

}  // namespace
}  // namespace vantrel::pipeline
