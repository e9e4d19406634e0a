#include "quillfaren/ai/predictors.h"

#include <spdlog/spdlog.h>

#include <Eigen/Eigenvalues>
#include <Eigen/LU>
#include <algorithm>
#include <cmath>

#include "color/chromatic_adaptation.h"
#include "color/colorimetry.h"
#include "quillfaren/ai/detail/Moments.h"

namespace quillfaren::ai::predictors {
namespace {

using Eigen::Matrix3d;
using Eigen::Vector2d;
using Eigen::Vector3d;
using Eigen::VectorXd;

constexpr double middle_grey = 0.18;
/// The variance of what a predictor knows nothing about.
constexpr double unknown = 1000;

/// The main axes of a covariance, from the shortest to the longest.
struct Axes {
    explicit Axes(const Matrix3d& covariance) {
        const Eigen::SelfAdjointEigenSolver<Matrix3d> solver(covariance);
        directions = solver.eigenvectors();
        // Colours without spread, as in a grey scene, give variances a rounding error below zero.
        variances = solver.eigenvalues().cwiseMax(1e-30);
    }

    Matrix3d directions;
    Vector3d variances;
};

/// The light that a white balance with these gains turns into D65.
Vector2d illuminant_from_gains(const Matrix3d& cone_matrix, const Vector3d& gains) {
    return color::XYZToxy(cone_matrix.inverse() * (cone_matrix * color::whiteD65XYZ()).cwiseQuotient(gains));
}

/// Adds the light and the exposure that bring a colour to the target: for the mean of a distribution of XYZ colours,
/// and for the points a standard deviation away along its axes.
void sample_gaussian(double weight, const Vector3d& mean, const Matrix3d& covariance, const PhotoFeatures& features,
                     const Vector3d& target_xyz, Moments& sums) {
    if (!(weight > 0) || !mean.allFinite() || !covariance.allFinite()) return;
    const Matrix3d cone_matrix = color::responseDomainMatrix(static_cast<int>(features.cone_domain));
    const auto sample = [&](const Vector3d& step, double squared_length) {
        constexpr double darkest = 1e-7;
        // The step shrinks until it leads to a colour.
        double scale = 1;
        Vector3d point;
        do {
            point = mean + scale * step;
            scale /= 2;
        } while (point.minCoeff() < darkest && scale > 1e-5);
        if (point.minCoeff() < darkest) {
            spdlog::warn("Sampling goes into negative range.");
            return;
        }
        const Vector2d light =
            illuminant_from_gains(cone_matrix, (cone_matrix * target_xyz).cwiseQuotient(cone_matrix * point));
        sums.add(weight * std::exp(-0.5 * scale * scale * squared_length),
                 {light.x(), light.y(), std::log2(target_xyz.y() / point.y())});
    };
    sample(Vector3d::Zero(), 0);
    const Axes axes(covariance);
    for (int j = 0; j < 3; ++j) {
        for (const double sign : {-1, 1}) sample(sign * std::sqrt(axes.variances[j]) * axes.directions.col(j), 1);
    }
}

WeightedGaussian estimate_from(double weight, const Moments& sums) {
    return sums.weight() > 0 ? WeightedGaussian{weight, sums.mean(), sums.covariance()} : WeightedGaussian{};
}

/// Nothing is learned from a colour that could not be measured.
Observed observe(double weight, const VectorXd& values) {
    Observed observed = Observed::Zero(values.size(), 2);
    if (std::isfinite(weight) && values.allFinite())
        observed << weight * values, VectorXd::Constant(values.size(), weight);
    return observed;
}

/// The x, y and Y that the edit has given a colour.
Vector3d edited_color(const Vector3d& xyz, const Example& example) {
    return color::XYZToxyY(example.adaptation * xyz * std::exp2(example.exposure_ev));
}

class AbsolutePredictor final : public Predictor {
public:
    AbsolutePredictor() : Predictor("Absolute") {}

    Prediction predict(const PhotoFeatures&, const VectorXd& p) const override {
        const Vector3d mean = p.head<3>();
        const Matrix3d second_moments{{p[3], p[4], p[6]}, {p[4], p[5], p[7]}, {p[6], p[7], p[8]}};
        const Matrix3d least_spread = Vector3d{0.0005, 0.0005, 2}.asDiagonal();
        const WeightedGaussian estimate{1, mean, second_moments - mean * mean.transpose() + least_spread};
        return {estimate, estimate};
    }
    Observed learn(const PhotoFeatures&, const Example& example) const override {
        return observe(1, moments_of(example.source_illuminant, example.exposure_ev));
    }
    VectorXd default_params() const override { return moments_of(color::whiteD65xy(), 0); }

private:
    static VectorXd moments_of(const Vector2d& light, double ev) {
        const double x = light.x(), y = light.y();
        return VectorXd{{x, y, ev, x * x, x * y, y * y, ev * x, ev * y, ev * ev}};
    }
};

class FaceBasedPredictor final : public Predictor {
public:
    FaceBasedPredictor() : Predictor("Face") {}

    Prediction predict(const PhotoFeatures& features, const VectorXd& params) const override {
        Moments sums;
        double total_weight = 0;
        for (const Face& face : features.faces) {
            const DetectedObject& box = face.face_rectangle;
            const double weight = face_weight(box.confidence);
            sample_gaussian(weight, box.mean_color, box.covar_color, features, color::xyYToXYZ(params), sums);
            total_weight += weight;
        }
        const WeightedGaussian estimate = estimate_from(total_weight, sums);
        return {estimate, estimate};
    }
    Observed learn(const PhotoFeatures& features, const Example& example) const override {
        Observed observed = Observed::Zero(3, 2);
        for (const Face& face : features.faces) {
            const DetectedObject& box = face.face_rectangle;
            observed += observe(face_weight(box.confidence), edited_color(box.mean_color, example));
        }
        return observed;
    }
    VectorXd default_params() const override { return Vector3d{0.335, 0.353, middle_grey}; }

private:
    static double face_weight(double confidence) { return std::pow(2 * std::max(0.0, confidence - 0.5), 2); }
};

class PersonBasedPredictor final : public Predictor {
public:
    PersonBasedPredictor() : Predictor("Person") {}

    Prediction predict(const PhotoFeatures& features, const VectorXd& params) const override {
        Moments sums;
        double total_weight = 0;
        for (const auto& [person, weight] : weighted_persons(features)) {
            const double luminance = person->mean_color.y(), variance = person->covar_color(1, 1);
            for (const double k : {-1.0, -0.5, 0.0, 0.5, 1.0}) {
                sums.add(weight, {0, 0, std::log2(params[0] / (luminance + std::max(k * variance, -0.7 * luminance)))});
            }
            total_weight += weight;
        }
        if (!(total_weight > 0)) return {};
        const WeightedGaussian narrow{total_weight,
                                      {0.333F, 0.333F, sums.mean().z()},
                                      Vector3d{unknown, unknown, sums.covariance()(2, 2)}.asDiagonal()};
        Prediction prediction{narrow, narrow};
        prediction.b.covariance(2, 2) += 0.5;
        return prediction;
    }
    Observed learn(const PhotoFeatures& features, const Example& example) const override {
        Observed observed = Observed::Zero(1, 2);
        for (const auto& [person, weight] : weighted_persons(features)) {
            observed += observe(weight, VectorXd::Constant(1, person->mean_color.y() * std::exp2(example.exposure_ev)));
        }
        return observed;
    }
    VectorXd default_params() const override { return VectorXd::Constant(1, middle_grey); }

private:
    /// A box counts more when the detector is surer of it, and if it is long and slim: a person fills more of it then.
    static std::vector<std::pair<const DetectedObject*, double>> weighted_persons(const PhotoFeatures& features) {
        std::vector<std::pair<const DetectedObject*, double>> persons;
        double surest = 0;
        for (const DetectedObject& object : features.objects) {
            if (object.what != "person" || !(object.mean_color.y() > 0) || !(object.extent.minCoeff() > 0)) continue;
            persons.emplace_back(&object, 0);
            surest = std::max<double>(surest, object.confidence);
        }
        for (auto& [person, weight] : persons) {
            const float ratio = person->extent.y() / (features.aspect * person->extent.x());
            const float elongation = std::max(ratio, 1 / ratio);
            spdlog::info("[Person] aspect weight: {}", elongation);
            weight = elongation * std::pow(std::max(0.0, person->confidence - 0.5 * surest), 2);
        }
        return persons;
    }
};

class GrayWorldPredictor final : public Predictor {
public:
    GrayWorldPredictor() : Predictor("GrayWorld") {}

    Prediction predict(const PhotoFeatures& features, const VectorXd& params) const override {
        Moments sums;
        sample_gaussian(1, features.nonclipping_mean_color, features.nonclipping_covar_color, features,
                        color::xyYToXYZ(params), sums);
        const WeightedGaussian narrow = estimate_from(1, sums);
        if (narrow.weight == 0) return {};

        // A scene whose hues lie along one line is seldom grey on average.
        const Vector3d variances = Axes(features.nonclipping_covar_color).variances;
        const double condition = std::sqrt(variances[1] / variances[0]);
        const double scaler = std::lerp(1.0, 0.1, std::clamp((condition - 4) / 6, 0.0, 1.0));
        spdlog::info("[GrayWorld] volume={:5f}, condition={:5f}, scaler={:5f}", std::sqrt(variances[0] * variances[1]),
                     condition, scaler);
        WeightedGaussian broad{scaler, narrow.mean};
        broad.covariance.topLeftCorner<2, 2>() =
            2 * narrow.covariance.topLeftCorner<2, 2>() + 0.003 * Eigen::Matrix2d::Identity();
        broad.covariance(2, 2) = narrow.covariance(2, 2);
        return {narrow, broad};
    }
    Observed learn(const PhotoFeatures& features, const Example& example) const override {
        return observe(1, edited_color(features.nonclipping_mean_color, example));
    }
    VectorXd default_params() const override { return color::XYZToxyY(middle_grey * color::whiteD65XYZ()); }
};

class GrayWorldHighlightPredictor final : public Predictor {
public:
    GrayWorldHighlightPredictor() : Predictor("GrayWorldHighlight") {}

    Prediction predict(const PhotoFeatures& features, const VectorXd& params) const override {
        Moments sums;
        sample_gaussian(1, features.nonclipping_highlight_mean_color, features.nonclipping_highlight_covar_color,
                        features, color::xyToXYZ(params, middle_grey), sums);
        if (!(sums.weight() > 0)) return {};
        WeightedGaussian narrow{1, {sums.mean().x(), sums.mean().y(), 0}};
        narrow.covariance.topLeftCorner<2, 2>() = sums.covariance().topLeftCorner<2, 2>();
        narrow.covariance(2, 2) = unknown;
        Prediction prediction{narrow, narrow};
        prediction.b.covariance.diagonal().head<2>().array() += 0.001;
        return prediction;
    }
    Observed learn(const PhotoFeatures& features, const Example& example) const override {
        const Vector3d edited = edited_color(features.nonclipping_highlight_mean_color, example);
        return observe(edited.allFinite() ? 1 : 0, edited.head<2>());
    }
    VectorXd default_params() const override { return color::whiteD65xy(); }
};

}  // namespace

std::span<const Predictor* const, EnsemblePrediction::predictor_count> all() {
    static const AbsolutePredictor absolute;
    static const FaceBasedPredictor face;
    static const PersonBasedPredictor person;
    static const GrayWorldPredictor gray_world;
    static const GrayWorldHighlightPredictor gray_world_highlight;
    static const Predictor* const list[] = {&absolute, &face, &person, &gray_world, &gray_world_highlight};
    return list;
}

}  // namespace quillfaren::ai::predictors
