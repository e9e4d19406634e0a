#pragma once

#include <functional>
#include <memory>
#include <utility>

#include "kiv/widgets/Curve.h"
#include "vantrel/curves/Curve.h"

namespace quillfaren::ui {

/// Lets a curve editor work on a curve of the engine, in place.
class CurveWrapper final : public kiv::Curve {
public:
    explicit CurveWrapper(std::shared_ptr<vantrel::curves::Curve> edited)
        : kiv::Curve({.min = edited->min,
                      .max = edited->max,
                      .min_points = edited->min_points,
                      .max_points = edited->max_points,
                      .points = edited->points,
                      .ordered = edited->ordered,
                      .changed = edited->dirty}),
          curve(std::move(edited)) {}

    std::function<float(float)> create_default_function() override { return curve->create_default_function(); }
    std::function<float(float)> create_function() override { return curve->create_function(); }
    void reset(bool clear) override { curve->reset(clear); }

    const std::shared_ptr<vantrel::curves::Curve> curve;
};

}  // namespace quillfaren::ui
