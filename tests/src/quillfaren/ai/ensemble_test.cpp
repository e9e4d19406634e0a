#include "quillfaren/ai/ensemble.h"

#include <gtest/gtest.h>

#include "vantrel/adjustments/AdjustmentsModel.h"

namespace quillfaren::ai {
namespace {

using Eigen::Matrix3d;
using Eigen::Vector3d;
using predictors::WeightedGaussian;

enum Position { absolute, face, person, gray_world, highlight };

Matrix3d diagonal(double a, double b, double c) { return Vector3d{a, b, c}.asDiagonal(); }

DetectedObject box(const char* what, float confidence, const Vector3d& color, double variance) {
    return {{0.5F, 0.5F}, {0.1F, 0.3F}, what, confidence, color, variance * Matrix3d::Identity()};
}

TEST(Predictors, only_the_prior_speaks_without_evidence) {
    PhotoFeatures features;
    features.objects = {box("dog", 1, {0.1, 0.1, 0.1}, 0.001)};
    features.faces = {{box("face", 0.5F, {0.1, 0.1, 0.1}, 0.001), {}}};
    const auto result = predict_with_defaults(features);
    EXPECT_EQ(result.names,
              (std::array<std::string, 5>{"Absolute", "Face", "Person", "GrayWorld", "GrayWorldHighlight"}));
    EXPECT_EQ(result.merged_b.total_weight, 1);
    EXPECT_TRUE(result.merged_b.mean.isApprox(Vector3d{0.3127266146810121, 0.32902313032606195, 0}, 1e-9));
    EXPECT_TRUE(result.merged_b.matrix.isApprox(diagonal(0.0005, 0.0005, 2), 1e-9));
    EXPECT_NEAR(result.edit_quality(), 1 / (1 + 1000 * 0.0005 * std::sqrt(2)), 1e-9);
}

// For a grey target, the light that the predictor derives from a colour has that colour's chromaticity. The covariance
// is diagonal, so that the seven samples can be written down.
TEST(Predictors, grey_world_meets_its_seven_samples) {
    PhotoFeatures features;
    features.cone_domain = 0;
    features.nonclipping_mean_color = features.nonclipping_highlight_mean_color = {0.05, 0.045, 0.02};
    features.nonclipping_covar_color = features.nonclipping_highlight_covar_color = diagonal(1e-6, 49e-6, 9e-4);
    const double whole_step = std::exp(-0.125), half_step = std::exp(-0.03125);
    const std::pair<Vector3d, double> samples[] = {
        {{0.05, 0.045, 0.02}, 1},          {{0.049, 0.045, 0.02}, whole_step}, {{0.051, 0.045, 0.02}, whole_step},
        {{0.05, 0.038, 0.02}, whole_step}, {{0.05, 0.052, 0.02}, whole_step},  {{0.05, 0.045, 0.005}, half_step},
        {{0.05, 0.045, 0.05}, whole_step}};
    const double total = 1 + 5 * whole_step + half_step;
    const auto answer = [](const Vector3d& c) {
        return Vector3d{c.x() / c.sum(), c.y() / c.sum(), std::log2(0.18 / c.y())};
    };
    Vector3d mean = Vector3d::Zero();
    Matrix3d spread = Matrix3d::Zero();
    for (const auto& [color, weight] : samples) mean += weight / total * answer(color);
    for (const auto& [color, weight] : samples) {
        spread += weight / total * (answer(color) - mean) * (answer(color) - mean).transpose();
    }

    const auto result = predict_with_defaults(features);
    const auto& [m, b] = result.predictions[gray_world];
    EXPECT_TRUE(m.mean.isApprox(mean, 1e-9));
    EXPECT_TRUE(m.covariance.isApprox(spread, 1e-9));
    EXPECT_NEAR(b.weight, 0.55, 1e-9) << "the two short axes are as 1 to 7";
    const Matrix3d broad{{2 * spread(0, 0) + 0.003, 2 * spread(0, 1), 0},
                         {2 * spread(1, 0), 2 * spread(1, 1) + 0.003, 0},
                         {0, 0, spread(2, 2)}};
    EXPECT_TRUE(b.covariance.isApprox(broad, 1e-9));

    const WeightedGaussian& bright = result.predictions[highlight].b;
    EXPECT_TRUE(bright.mean.isApprox(Vector3d{mean.x(), mean.y(), 0}, 1e-9));
    EXPECT_NEAR(bright.covariance(0, 0), spread(0, 0) + 0.001, 1e-12);
    EXPECT_EQ(bright.covariance(2, 2), 1000);
}

TEST(Predictors, faces_and_persons_count_by_their_confidence) {
    const Vector3d skin = color::xyYToXYZ(0.335, 0.353, 1);
    PhotoFeatures features;
    features.faces = {{box("face", 1, 0.045 * skin, 0), {}}, {box("face", 0.75F, 0.18 * skin, 0), {}}};
    features.objects = {box("person", 0.8F, {0, 0.09, 0}, 0.1), box("person", 0.4F, {0, 0.9, 0}, 0)};
    const auto result = predict_with_defaults(features);

    const WeightedGaussian& of_faces = result.predictions[face].b;
    EXPECT_EQ(of_faces.weight, 1.25);
    EXPECT_TRUE(of_faces.mean.isApprox(Vector3d{0.3127266, 0.3290231, 1.6}, 1e-6));
    EXPECT_NEAR(of_faces.covariance(2, 2), 0.64, 1e-9);

    const Eigen::Array<double, 5, 1> ev = (0.18 / Eigen::Array<double, 5, 1>{0.027, 0.04, 0.09, 0.14, 0.19}).log2();
    const WeightedGaussian& of_persons = result.predictions[person].b;
    EXPECT_NEAR(of_persons.weight, 2 * 0.4 * 0.4, 1e-6);
    EXPECT_NEAR(of_persons.mean.z(), ev.mean(), 1e-9);
    EXPECT_NEAR(of_persons.covariance(2, 2), (ev - ev.mean()).square().mean() + 0.5, 1e-9);
}

TEST(Ensemble, merges_by_weight_and_precision_and_skips_what_is_no_estimate) {
    const Matrix3d spread{{0.04, 0.01, 0}, {0.01, 0.04, 0}, {0, 0, 1}};
    const double nan = std::numeric_limits<double>::quiet_NaN();
    const WeightedGaussian estimates[] = {{1, {0.3, 0.3, 0}, spread},         {3, {0.4, 0.5, 2}, spread},
                                          {1e-4, {9, 9, 9}, spread},          {1, {nan, 0, 0}, spread},
                                          {1, {9, 9, 9}, diagonal(1, 0, 1)},  {1, {9, 9, 9}, diagonal(1, -1, -1)},
                                          {1, {9, 9, 9}, diagonal(1, nan, 1)}};
    GaussianAccumulator merged;
    for (const auto& estimate : estimates) merged.add(estimate);
    merged.finish();
    EXPECT_EQ(merged.total_weight, 4);
    EXPECT_TRUE(merged.mean.isApprox(Vector3d{0.375, 0.45, 1.5}, 1e-12));
    EXPECT_TRUE(merged.matrix.isApprox(spread / 4, 1e-12));
    EXPECT_NEAR(merged.certainty, 1 / (1 + 1000 * std::sqrt(0.0015 / 64)), 1e-12);
}

TEST(Ensemble, tells_how_far_the_predictors_agree) {
    PhotoFeatures features;
    // This square box wants 2 EV, with the weight 0.25 and a variance of 0.5. That counts as much as the prior, which
    // wants 0 EV with the weight 1 and a variance of 2.
    features.objects = {box("person", 1, {0, 0.045, 0}, 0)};
    features.objects[0].extent = {0.1F, 0.15F};
    const auto merged = predict_with_defaults(features).merged_b;
    EXPECT_NEAR(merged.mean.z(), 1, 1e-6);
    EXPECT_NEAR(merged.agreeance, (1 * -0.25 + 0.25 * -1) / 1.25, 1e-6);
}

TEST(Ensemble, learns_what_the_edit_has_made_of_the_colours) {
    const Vector3d lamp = color::xyYToXYZ(0.4, 0.38, 1);
    PhotoFeatures features;
    features.nonclipping_mean_color = features.nonclipping_highlight_mean_color = 0.1 * lamp;
    features.faces = {{box("face", 0.75F, 0.2 * lamp, 0), {}}};
    vantrel::AdjustmentsModel edit;
    edit.base_exposure.set(1);
    EXPECT_EQ(learn_parameters(features, edit).error().message, "The edit's white balance is not known.");

    edit.source_illuminant.xy = {0.4, 0.38};
    const double x = 0.3127266146810121, y = 0.32902313032606195;
    LearnedParameters expected;
    expected.col(0) << 0.4, 0.38, 1, 0.16, 0.152, 0.1444, 0.4, 0.38, 1, x / 4, y / 4, 0.1, 0, x, y, 0.2, x, y;
    expected.col(1) << 1, 1, 1, 1, 1, 1, 1, 1, 1, 0.25, 0.25, 0.25, 0, 1, 1, 1, 1, 1;
    const LearnedParameters learned = *learn_parameters(features, edit);
    EXPECT_TRUE(learned.isApprox(expected, 1e-9)) << learned;

    features.objects = {box("person", 1, {0, 0.09, 0}, 0)};
    const auto again = predict_learned(features, 3 * learned);
    EXPECT_TRUE(again.predictions[face].b.mean.isApprox(Vector3d{0.4, 0.38, 1}, 1e-6));
    EXPECT_NEAR(again.predictions[person].b.mean.z(), 1, 1e-9) << "no person was seen: the default holds";
}

}  // namespace
}  // namespace quillfaren::ai
