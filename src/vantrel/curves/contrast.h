#pragma once

namespace vantrel::curves {

/// The tone curve of the contrast slider, on display-like values from 0 to 1: an S through (turning_point,
/// turning_point). Contrast 0 is the straight line. The turning point lies strictly between 0 and 1.
float contrast_tone(float x, float contrast, float turning_point);

}  // namespace vantrel::curves
