#pragma once

#include <cmath>

#include "vg/types.h"

namespace vg {

/// x' = a·x + c·y + e, y' = b·x + d·y + f.
struct Affine {
    float a = 1, b = 0, c = 0, d = 1, e = 0, f = 0;

    Point operator()(Point p) const { return {a * p.x + c * p.y + e, b * p.x + d * p.y + f}; }

    /// The transform that applies `first` and then this one.
    Affine after(const Affine& first) const {
        return {a * first.a + c * first.b, b * first.a + d * first.b,     a * first.c + c * first.d,
                b * first.c + d * first.d, a * first.e + c * first.f + e, b * first.e + d * first.f + f};
    }

    float determinant() const { return a * d - b * c; }

    /// All zeros when there is no inverse.
    Affine inverse() const {
        const float det = determinant();
        if (det == 0) return {0, 0, 0, 0, 0, 0};
        return {d / det, -b / det, -c / det, a / det, (c * f - d * e) / det, (b * e - a * f) / det};
    }

    /// How much longer lengths get, averaged over the directions.
    float mean_scale() const { return std::sqrt(std::abs(determinant())); }
    bool is_upright() const { return b == 0 && c == 0; }
};

}  // namespace vg
