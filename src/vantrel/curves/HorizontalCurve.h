#pragma once

#include "vantrel/curves/Curve.h"

namespace vantrel::curves {

/// A curve around a level that means "no change": without points it is flat.
class HorizontalCurve : public Curve {
public:
    explicit HorizontalCurve(float default_y) : default_y_(default_y) {}

    /// Whether the curve's right end joins its left end, as hues do.
    void set_periodic(bool periodic);
    /// The width in x over which the curve is averaged; 0 for none.
    void set_smoothing(float width);

    std::function<float(float)> create_default_function() override;

protected:
    void compile(std::span<float, table_size> samples) const override;

private:
    float default_y_;
    bool periodic_ = false;
    float smoothing_ = 0;
};

}  // namespace vantrel::curves
