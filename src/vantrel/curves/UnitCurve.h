#pragma once

#include "vantrel/curves/Curve.h"

namespace vantrel::curves {

/// A tone curve over 0 to 1 that begins as the straight line from (0, 0) to (1, 1). With fewer than two points those
/// corners stand in for the missing ones.
class UnitCurve : public Curve {
public:
    UnitCurve() { points = {{0, 0}, {1, 1}}; }

    std::function<float(float)> create_default_function() override;
    std::function<float(float)> create_function() override;
    void reset(bool clear) override;

protected:
    void compile(std::span<float, table_size> table) const override;
};

}  // namespace vantrel::curves
