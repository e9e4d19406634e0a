#pragma once

#include <HalideBuffer.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <concepts>
#include <random>
#include <string>
#include <type_traits>

namespace pipelines {

template <typename T, int dimensions = 3>
using Image = Halide::Runtime::Buffer<T, dimensions>;

/// Where an image lies, and its size. Halide schedules fail most easily at one pixel, one row or column, or odd sizes.
struct Region {
    const char* name;
    int x, y, width, height;

    /// Twice as large, and twice as far from the origin.
    Region doubled() const { return {name, 2 * x, 2 * y, 2 * width, 2 * height}; }

    template <typename T>
    Image<T> make_image(int channels) const {
        Image<T> image(width, height, channels);
        image.set_min(x, y);
        return image;
    }
};

inline constexpr Region regions[] = {
    {"one pixel", 0, 0, 1, 1},
    {"one column", 0, 0, 1, 75},
    {"one row", 0, 0, 75, 1},
    {"odd", 0, 0, 131, 67},
    {"away from the origin", 5, 9, 45, 21},
};

/// Fills an image with `value(random)`.
template <typename T, int dimensions, typename Value>
void fill_randomly(Image<T, dimensions>& image, const Value& value) {
    std::mt19937 random(1);
    image.for_each_value([&](T& element) { element = static_cast<T>(value(random)); });
    image.set_host_dirty();
}

/// Compares a pipeline's output with `expected(x, y, ...)`. For floats, the tolerance is relative above 1, and NaN only
/// equals NaN.
template <typename T, int dimensions, typename Expected>
void expect_elements(Image<T, dimensions>& output, double tolerance, const Expected& expected) {
    ASSERT_EQ(output.copy_to_host(), 0);
    int wrong = 0;
    output.for_each_element([&](std::same_as<int> auto... at) requires(sizeof...(at) == dimensions) {
        const double want = expected(at...);
        const double got = output(at...);
        const double limit = std::is_integral_v<T> ? tolerance : tolerance * std::max(1.0, std::abs(want));
        const bool is_same = std::isnan(want) ? std::isnan(got) : std::abs(want - got) <= limit;
        if (is_same || wrong++ > 0) return;
        ADD_FAILURE() << got << " instead of " << want << " at" << ((" " + std::to_string(at)) + ...);
    });
    EXPECT_EQ(wrong, 0);
}

}  // namespace pipelines
