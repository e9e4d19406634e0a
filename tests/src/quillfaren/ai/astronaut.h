#pragma once

#include <gtest/gtest.h>
#include <png.h>

#include <algorithm>
#include <vector>

#include "quillfaren/ai/PhotoFeatures.h"
#include "sample_photos/scenes.h"

namespace quillfaren::ai {

/// A portrait of 512 × 512 pixels, as a scene for the sample cameras. A wider picture stretches it.
inline sample_photos::Color astronaut(const sample_photos::Place& place) {
    constexpr int side = 512;
    static const auto pixels = [] {
        png_image file{};
        file.version = PNG_IMAGE_VERSION;
        std::vector<std::uint8_t> rgb(side * side * 3);
        const bool is_open = png_image_begin_read_from_file(&file, TEST_PHOTOS "/astronaut.png") != 0;
        file.format = PNG_FORMAT_RGB;
        EXPECT_TRUE(is_open && file.width == side && file.height == side &&
                    png_image_finish_read(&file, nullptr, rgb.data(), 0, nullptr))
            << "tools/install_dependencies.sh test fetches the photo";
        std::vector<sample_photos::Color> colors;
        for (std::size_t i = 0; i < rgb.size(); i += 3) {
            colors.push_back(
                sample_photos::srgb(static_cast<std::uint32_t>(rgb[i] << 16 | rgb[i + 1] << 8 | rgb[i + 2])));
        }
        return colors;
    }();
    const auto pixel = [](float at) { return static_cast<std::size_t>(std::clamp(at * side, 0.0F, side - 1.0F)); };
    return pixels[pixel(place.y) * side + pixel(place.x / place.aspect)];
}

/// Compares the features with what the upright portrait shows. All places are in pixels of the portrait.
inline void expect_astronaut(const PhotoFeatures& features) {
    const auto expect_near = [](const Eigen::Vector2f& found, const Eigen::Vector2f& pixel, float tolerance) {
        EXPECT_LT((512 * found - pixel).norm(), tolerance) << 512 * found.transpose();
    };
    ASSERT_EQ(features.faces.size(), 1U);
    const DetectedObject& face = features.faces[0].face_rectangle;
    EXPECT_GT(face.confidence, 0.8);
    expect_near(face.center - face.extent, {173, 68}, 12);
    expect_near(face.center + face.extent, {280, 174}, 12);
    ASSERT_EQ(features.faces[0].landmarks.size(), 5U);
    expect_near(features.faces[0].landmarks[0], {205, 102}, 6);
    expect_near(features.faces[0].landmarks[1], {247, 105}, 6);

    const auto person = std::ranges::find(features.objects, "person", &DetectedObject::what);
    ASSERT_NE(person, features.objects.end());
    expect_near(person->center - person->extent, {18, 14}, 35);
    expect_near(person->center + person->extent, {383, 509}, 35);
}

}  // namespace quillfaren::ai
