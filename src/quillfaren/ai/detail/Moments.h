#pragma once

#include <Eigen/Core>

namespace quillfaren::ai {

/// Mean and covariance of weighted samples. Both are not a number while the weight is 0.
class Moments {
public:
    void add(double weight, const Eigen::Vector3d& sample) {
        const Eigen::Vector3d weighted = weight * sample;
        weight_ += weight;
        sum_ += weighted;
        products_.noalias() += weighted * sample.transpose();
    }

    double weight() const { return weight_; }
    Eigen::Vector3d mean() const { return sum_ / weight_; }
    Eigen::Matrix3d covariance() const { return products_ / weight_ - mean() * mean().transpose(); }

private:
    double weight_ = 0;
    Eigen::Vector3d sum_ = Eigen::Vector3d::Zero();
    Eigen::Matrix3d products_ = Eigen::Matrix3d::Zero();
};

}  // namespace quillfaren::ai
