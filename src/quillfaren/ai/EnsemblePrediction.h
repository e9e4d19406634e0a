#pragma once

#include <Eigen/Core>
#include <array>
#include <string>

namespace quillfaren::ai {

/// An estimate of the light and the exposure of a photo: CIE 1931 x and y of the light, and a correction in EV.
struct WeightedGaussian {
    /// 0: no estimate.
    double weight = 0;
    Eigen::Vector3d mean = Eigen::Vector3d::Zero();
    Eigen::Matrix3d covariance = Eigen::Matrix3d::Zero();
};

/// What one predictor says, narrowly and with a wider spread.
struct Prediction {
    WeightedGaussian m;
    WeightedGaussian b;
};

/// Several estimates merged into one.
struct MergedEstimate {
    Eigen::Vector3d mean = Eigen::Vector3d::Zero();
    Eigen::Matrix3d covariance = Eigen::Matrix3d::Zero();
    /// 0 to 1; high for a narrow estimate.
    double certainty = 0;
    /// The mean log-likelihood of the single estimates: 0 or less, low where they contradict each other.
    double agreeance = 0;
};

/// What all predictors together expect of a photo's automatic edit.
struct EnsemblePrediction {
    std::array<Prediction, 6> predictions;
    std::array<std::string, 6> names;
    MergedEstimate merged_m;
    /// The answer that the automatic edit applies.
    MergedEstimate merged_b;
};

}  // namespace quillfaren::ai
