#include "vantrel/datasource/ColorInfo.h"

#include <gtest/gtest.h>

#include <Eigen/LU>
#include <cmath>
#include <cstring>
#include <limits>

#include "color/colorimetry.h"
#include "color/temperature.h"
#include "vantrel/datasource/detail/color_matrices.h"
#include "vexif/ExifData.h"

namespace vantrel::ds {
namespace {

constexpr float nan = std::numeric_limits<float>::quiet_NaN();

ColorMatrix matrix(std::initializer_list<float> row_by_row) {
    ColorMatrix result(static_cast<Eigen::Index>(row_by_row.size() / 3), 3);
    Eigen::Index i = 0;
    for (const float value : row_by_row) {
        result(i / 3, i % 3) = value;
        ++i;
    }
    return result;
}
ChannelVector coefficients(float red, float green, float blue) {
    ChannelVector result(3);
    result << red, green, blue;
    return result;
}

const ColorMatrix daylight_matrix = matrix({0.9f, -0.29f, -0.07f, -0.45f, 1.24f, 0.23f, -0.09f, 0.19f, 0.71f});
const ColorMatrix tungsten_matrix = matrix({1.0f, -0.36f, -0.08f, -0.43f, 1.19f, 0.27f, -0.07f, 0.17f, 0.65f});

TEST(ColorInfo, estimates_the_light_from_what_the_camera_saw_as_neutral) {
    const ColorMatrix identity = ColorMatrix::Identity(3, 3);
    const struct {
        const char* name;
        ColorMatrix matrix;
        ChannelVector wb;
        double x, y;
    } cases[] = {
        {"equal channels", identity, coefficients(1, 1, 1), 1 / 3.0, 1 / 3.0},
        {"neutral of 0.5, 1, 2", identity, coefficients(2, 1, 0.5f), 0.5 / 3.5, 1 / 3.5},
        {"the matrix's scale doesn't matter", identity * 2, coefficients(2, 1, 0.5f), 0.5 / 3.5, 1 / 3.5},
        {"unknown coefficients: daylight", identity, coefficients(0, nan, 0), 0.31272, 0.32902},
        {"one negative coefficient: daylight", daylight_matrix, coefficients(-1, 1.03f, 2.69f), 0.31272, 0.32902},
        {"no inverse", ColorMatrix::Ones(3, 3), coefficients(2, 1, 2), 0.31272, 0.32902},
        {"not a number", identity * nan, coefficients(2, 1, 2), 0.31272, 0.32902},
        {"all zero", ColorMatrix::Zero(3, 3), coefficients(2, 1, 2), 0.31272, 0.32902},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        ColorInfo info;
        info.set_color_matrix(c.matrix, 21, c.wb);
        EXPECT_NEAR(info.illuminant_guess[0], c.x, 1e-5);
        EXPECT_NEAR(info.illuminant_guess[1], c.y, 1e-5);
        EXPECT_TRUE(info.wb_coefficients.allFinite());
        EXPECT_NEAR(interpolate_color_matrix(info, 0.3, 0.3).row(1).sum(), 1, 1e-5);
    }
}

TEST(ColorInfo, blends_two_matrices_by_the_temperature_of_the_white) {
    ColorInfo info;
    info.set_color_matrices(tungsten_matrix, 17, daylight_matrix, 21, coefficients(2, 1, 1.5f));
    const auto scaled_inverse = [](const ColorMatrix& xyz_to_camera) {
        const Eigen::Matrix3f inverse = Eigen::Matrix3f(xyz_to_camera).inverse();
        return Eigen::Matrix3f(inverse / inverse.row(1).sum());
    };
    const struct {
        const char* name;
        double x, y;
        ColorMatrix expected;
    } cases[] = {
        {"standard light A", 0.44757, 0.40745, tungsten_matrix},
        {"a candle", 0.53, 0.41, tungsten_matrix},
        {"D65", 0.31271, 0.32903, daylight_matrix},
        {"blue sky", 0.26, 0.27, daylight_matrix},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_TRUE(interpolate_color_matrix(info, c.x, c.y).isApprox(scaled_inverse(c.expected), 1e-3f));
    }
    EXPECT_TRUE(interpolate_color_matrix(info, std::nan(""), 0.3).allFinite());
    info.calibration_illuminant_1 = 21;
    EXPECT_TRUE(interpolate_color_matrix(info, 0.31271, 0.32903).allFinite());
    // A damaged database can bring such a matrix.
    info.color_matrix_1 = daylight_matrix.topRows(2);
    EXPECT_EQ(interpolate_color_matrix(info, 0.31271, 0.32903).cols(), 3);
}

TEST(ColorInfo, finds_the_light_that_the_photo_was_taken_in) {
    // 3000 to 6500 K, and the share of the second matrix there: linear in 1 / T between 2856 and 6504 K, as DNG has it.
    const struct {
        double temperature_k;
        float share;
    } cases[] = {{3000, 0.0855f}, {4000, 0.5102f}, {5000, 0.7650f}, {6500, 0.9989f}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.temperature_k);
        const Eigen::Vector2d white = color::temperatureToXy(c.temperature_k);
        const ColorMatrix xyz_to_camera = tungsten_matrix * (1 - c.share) + daylight_matrix * c.share;
        const ChannelVector neutral = xyz_to_camera * color::xyToXYZ(white, 1).cast<float>();
        ColorInfo info;
        info.set_color_matrices(tungsten_matrix, 17, daylight_matrix, 21, neutral.cwiseInverse());
        const Eigen::Vector2d found{info.illuminant_guess[0], info.illuminant_guess[1]};
        EXPECT_NEAR(color::xyToTemperatureTint(found, color::active_tint_model).temperature_k, c.temperature_k,
                    0.01 * c.temperature_k);
        const Eigen::Matrix3f shown = interpolate_color_matrix(info, white.x(), white.y());
        const Eigen::Matrix3f expected = Eigen::Matrix3f(xyz_to_camera).inverse();
        EXPECT_TRUE(shown.isApprox(expected / expected.row(1).sum(), 5e-3f));
    }
}

TEST(ColorInfo, reads_the_dng_tags_of_an_exif_record) {
    vexif::ExifData exif;
    ColorInfo info;
    const auto failed = decode_exif_color_info(exif, info);
    ASSERT_FALSE(failed);
    EXPECT_EQ(failed.error().message, "no color matrix in exif data");
    EXPECT_EQ(info.color_matrix_1.rows(), 0);

    exif.color_matrix_1 = {.is_set = true, .count = 9, .values = {}};
    for (std::size_t i = 0; i < 9; ++i) {
        exif.color_matrix_1.values[i] = {
            static_cast<int>(daylight_matrix(static_cast<int>(i) / 3, static_cast<int>(i) % 3) * 1000), 1000};
    }
    exif.as_shot_neutral = {.is_set = true, .count = 3, .values = {{{1, 2}, {1, 1}, {4, 5}}}};
    ASSERT_TRUE(decode_exif_color_info(exif, info));
    EXPECT_EQ(info.calibration_illuminant_1, 21);
    EXPECT_FLOAT_EQ(info.wb_coefficients[0], 2);
    EXPECT_FLOAT_EQ(info.wb_coefficients[2], 1.25f);
    EXPECT_GT(info.illuminant_guess[1], 0.1);
}

TEST(PseudoInverse, is_taken_from_the_side_where_there_is_one) {
    const ColorMatrix tall = matrix({1, 2, 0, 0, 1, 3, 2, 0, 1, 1, 1, 1});
    const ColorMatrix wide = daylight_matrix.topRows(2);
    EXPECT_TRUE((pseudo_inverse_checked(tall) * tall).isIdentity(1e-5f));
    EXPECT_TRUE((wide * pseudo_inverse_checked(wide)).isIdentity(1e-5f));
    EXPECT_THROW(pseudo_inverse_checked(ColorMatrix::Identity(3, 3) * 0.1f), const char*);
}

TEST(ColorInfo, survives_the_thumbnail_database) {
    ColorInfo info;
    info.set_color_matrices(tungsten_matrix, 17, daylight_matrix, 21, coefficients(2, 1, 1.5f));
    info.width = 6000;
    info.height = 4000;
    info.expansion_factor = 1.25f;
    info.early_clipping = 40000;
    const auto bytes = info.to_bytes();
    const auto restored = ColorInfo::from_bytes(bytes);
    ASSERT_TRUE(restored);
    EXPECT_EQ(restored->to_bytes(), bytes);
    EXPECT_EQ(restored->color_matrix_2, info.color_matrix_2);
    EXPECT_EQ(restored->width, 6000);
    EXPECT_EQ(restored->early_clipping, 40000);

    // Where the fields lie is part of the file format.
    const auto read = [&]<typename T>(std::size_t offset, T) {
        T value;
        std::memcpy(&value, bytes.data() + offset, sizeof value);
        return value;
    };
    EXPECT_EQ(read(4, 0.0f), tungsten_matrix(1, 0));
    EXPECT_EQ(read(48, std::int64_t{}), 3);
    EXPECT_EQ(read(120, std::uint16_t{}), 21);
    EXPECT_EQ(read(132, 0.0f), 1);
    EXPECT_EQ(read(156, std::int32_t{}), 4000);
    EXPECT_EQ(read(168, 0.0), info.illuminant_guess[1]);
    EXPECT_EQ(read(176, 0.0f), 1.25f);

    auto damaged = bytes;
    damaged[48] = std::byte{200};
    EXPECT_FALSE(ColorInfo::from_bytes(damaged));
}

}  // namespace
}  // namespace vantrel::ds
