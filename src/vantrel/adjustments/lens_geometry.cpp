#include "vantrel/adjustments/lens_geometry.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>
#include <span>

namespace vantrel::pipeline {
namespace {

using Eigen::AlignedBox2d;
using Eigen::Vector2d;

double polynomial(std::span<const float> coefficients, double radius) {
    double sum = 0;
    for (auto c = coefficients.rbegin(); c != coefficients.rend(); ++c) sum = sum * radius + *c;
    return sum;
}

/// Radii count in halves of the photo's short side.
Vector2d half_size(double aspect_ratio) { return Vector2d{aspect_ratio, 1} / std::min(aspect_ratio, 1.0); }

enum class Colors { green, all };

/// A box around the places where the lens drew what belongs into `box`. Both are in normalised source coordinates.
AlignedBox2d through_lens(const AlignedBox2d& box, const RenderParameters& p, double aspect_ratio, Colors colors) {
    AlignedBox2d drawn;
    const auto add = [&](const Vector2d& point) {
        const double radius = std::min<double>(point.cwiseProduct(half_size(aspect_ratio)).norm(), p.max_valid_r);
        const double scale = polynomial(p.distortion, radius);
        drawn.extend(scale * point);
        if (colors == Colors::green) return;
        drawn.extend(scale * polynomial(std::span(p.tca).first(3), scale * radius) * point);
        drawn.extend(scale * polynomial(std::span(p.tca).last(3), scale * radius) * point);
    };
    // The lens draws the box's inside within its edges, so these are enough. They bend by less than a pixel between
    // these points.
    const double longer_side = box.sizes().maxCoeff();
    const int steps = longer_side < 2 ? 1 + static_cast<int>(32 * std::max(longer_side, 0.0)) : 64;
    for (int i = 0; i <= steps; ++i) {
        const Vector2d along = box.min() + box.sizes() * i / steps;
        for (const Vector2d& corner : {box.min(), box.max()}) {
            add({along.x(), corner.y()});
            add({corner.x(), along.y()});
        }
    }
    return drawn;
}

/// How far from a pixel the effects read, in pixels of the photo.
double reach_of_effects(const RenderParameters& p) {
    constexpr double neighbours = 4, radii_of_a_blur = 3;
    const float radius =
        std::max(p.sharpens() ? p.sharpening_radius : 0, p.denoises_color() ? p.color_denoise_radius : 0);
    return neighbours + radii_of_a_blur * radius;
}

}  // namespace

void enlarge_to_fill(RenderParameters& p, double aspect_ratio) {
    const auto around_center = [](double share) {
        return AlignedBox2d{Vector2d{-share, -share}, Vector2d{share, share}};
    };
    const auto is_filled = [&](double share) {
        return around_center(1).contains(through_lens(around_center(share), p, aspect_ratio, Colors::green));
    };
    if (is_filled(1)) return;
    double filled = 0.25, too_much = 1;
    for (int i = 0; i < 16; ++i) {
        const double share = (filled + too_much) / 2;
        (is_filled(share) ? filled : too_much) = share;
    }
    // The new coefficients treat a point as if it lay at `filled` times its distance from the centre.
    for (double factor = filled; float& coefficient : p.distortion) {
        coefficient *= static_cast<float>(factor);
        factor *= filled;
    }
    p.max_valid_r /= static_cast<float>(filled);
}

Box needed_source_box(const ViewGeometry& geometry, const RenderParameters& parameters, double view_width,
                      double view_height) {
    return needed_source_box(geometry, parameters,
                             {-view_width / 2, -view_height / 2, view_width / 2, view_height / 2});
}

Box needed_source_box(const ViewGeometry& geometry, const RenderParameters& parameters, const Box& in_view) {
    const Box shown = visible_source_box(geometry, in_view);
    const Vector2d size{geometry.source_width, geometry.source_height};
    const AlignedBox2d drawn = through_lens({Vector2d{shown.x_min, shown.y_min}, Vector2d{shown.x_max, shown.y_max}},
                                            parameters, size.x() / size.y(), Colors::all);
    const Vector2d margin = 2 * reach_of_effects(parameters) * size.cwiseInverse();
    const Vector2d first = (drawn.min() - margin).cwiseMax(-1).cwiseMin(1);
    const Vector2d last = (drawn.max() + margin).cwiseMax(-1).cwiseMin(1);
    return {first.x(), first.y(), last.x(), last.y()};
}

}  // namespace vantrel::pipeline
