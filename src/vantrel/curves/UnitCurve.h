#pragma once

#include "vantrel/curves/Curve.h"

namespace vantrel::curves {

/// A tone curve over 0 to 1 that begins as the straight line from (0, 0) to (1, 1). With fewer than two points those
/// corners stand in for the missing ones.
class UnitCurve : public Curve {
public:
    UnitCurve();

    std::function<float(float)> create_default_function() override;

protected:
    void compile(std::span<float, table_size> samples) const override;
};

}  // namespace vantrel::curves
