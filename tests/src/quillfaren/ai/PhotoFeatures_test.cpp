#include "quillfaren/ai/PhotoFeatures.h"

#include <gtest/gtest.h>

#include <cmath>
#include <nlohmann/json.hpp>

namespace quillfaren::ai {
namespace {

using nlohmann::json;

TEST(PhotoFeatures, come_back_from_their_json_form) {
    PhotoFeatures features;
    features.src_illum_camera_guess = {0.31, 0.33};
    features.version_minor = PhotoFeatures::current_version_minor;
    features.aspect = 0.1F;
    features.objects = {{.what = "person", .confidence = 0.75F}, {.what = "dog", .confidence = 0.5F}};
    features.faces.resize(1);
    features.faces[0].face_rectangle.confidence = 0.875F;
    features.faces[0].landmarks = {{0.25F, 0.5F}, {0.5F, 0.25F}, {1, 0}};
    features.faces[0].right_eye_open = true;
    features.nonclipping_covar_color(0, 1) = 5;
    features.exposure_time = std::numeric_limits<float>::quiet_NaN();
    for (std::size_t i = 0; i < PhotoFeatures::histogram_size; ++i) {
        features.raw_histogram.push_back(static_cast<std::uint16_t>(i * 40503));
    }

    const json written = features;
    EXPECT_EQ(written["nonclipping_covar_color"][1], 5);
    EXPECT_EQ(written["aspect"].dump(), "0.10000000149011612");
    const std::string histogram = written["raw_histogram"];
    EXPECT_EQ(histogram.size(), 10924U);
    EXPECT_EQ(histogram.substr(0, 8), "AAA3nm48") << "0000 9e37 3c6e, the low byte first";

    PhotoFeatures read;
    EXPECT_TRUE(from_json(json::parse(written.dump()), read));
    EXPECT_TRUE(read.is_current_version());
    EXPECT_EQ(read.raw_histogram, features.raw_histogram);
    EXPECT_EQ(read.faces[0].landmarks, features.faces[0].landmarks);
    EXPECT_TRUE(std::isnan(read.exposure_time));
    EXPECT_EQ(json(read).dump(), written.dump());
    EXPECT_EQ(read.count_confident_objects(), 1);
    EXPECT_EQ(read.count_confident_faces(), 1);
}

TEST(PhotoFeatures, keep_their_values_where_the_json_form_is_broken) {
    const json landmarks(6, json{0, 0});
    const json cases[] = {
        {{"nonclipping_mean_color", {1, 2}}},
        {{"nonclipping_mean_color", {1, 2, "3"}}},
        {{"aspect", "wide"}},
        {{"objects", 1}},
        {{"objects", {{{"confidence", true}}}}},
        {{"faces", {{{"landmarks", landmarks}}}}},
        {{"raw_histogram", "A?=="}},
        json::array(),
    };
    for (const auto& broken : cases) {
        PhotoFeatures features;
        EXPECT_FALSE(from_json(broken, features)) << broken;
        EXPECT_EQ(json(features), json(PhotoFeatures{})) << broken;
    }
}

TEST(PhotoFeatures, drop_places_and_lights_that_are_no_numbers) {
    PhotoFeatures features;
    EXPECT_TRUE(from_json(json::parse(R"({"src_illum_camera_guess": [0.3, null],
        "objects": [{"center": [null, 0]}, {"what": "dog"}, {"extent": [1e300, 0]}],
        "faces": [{"face_rectangle": {"confidence": null}}, {"landmarks": [[0, null], [1, 1]]}]})"),
                          features));
    EXPECT_EQ(features.src_illum_camera_guess, Eigen::Vector2d::Zero());
    EXPECT_EQ(features.objects.size(), 1U);
    ASSERT_EQ(features.faces.size(), 1U);
    EXPECT_EQ(features.faces[0].landmarks.size(), 1U);
    EXPECT_EQ(features.cone_domain, 3U);

    const json one = json::object();
    EXPECT_TRUE(from_json({{"objects", json(40'000, one)}, {"faces", json(40'000, one)}}, features));
    EXPECT_EQ(features.objects.size(), PhotoFeatures::most_boxes);
    EXPECT_EQ(features.faces.size(), PhotoFeatures::most_boxes);
}

TEST(PhotoFeatures, rate_the_quality_of_the_image) {
    PhotoFeatures features;
    features.iso = 100;
    features.nonclipping_fraction = 0.5;
    features.nonclipping_mean_color.y() = 0.18;
    EXPECT_FLOAT_EQ(features.image_quality(), 0.25F);
    features.nonclipping_fraction = 1;
    features.iso = 1600;
    // ln(0.18 / 2^16 + 1e-8) = -12.805
    EXPECT_EQ(features.image_quality(), 0);
    features.iso = 800;
    // ln(0.18 / 2^8 + 1e-8) = -7.2600
    EXPECT_NEAR(features.image_quality(), 0.5925, 1e-4);
}

}  // namespace
}  // namespace quillfaren::ai
