#include "vg/detail/Path.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace vg {
namespace {

/// How far a line may lie off the curve it stands for, in pixels.
constexpr float tolerance = 0.1f;
/// Keeps a huge or broken radius from filling the memory.
constexpr float max_segments = 1000;

constexpr float pi = std::numbers::pi_v<float>;

bool coincide(Point a, Point b) {
    constexpr float nearest = 1e-3f;
    return std::abs(a.x - b.x) < nearest && std::abs(a.y - b.y) < nearest;
}

int segment_count(float count) {
    return std::isfinite(count) ? static_cast<int>(std::clamp(std::ceil(count), 1.0f, max_segments)) : 1;
}

}  // namespace

void Path::clear() {
    points_.clear();
    starts_.clear();
}

void Path::move_to(Point to) {
    starts_.push_back({points_.size(), false});
    points_.push_back(to);
}

void Path::line_to(Point to) {
    if (starts_.empty()) return move_to(to);
    // After a closed outline, drawing goes on from its start.
    if (starts_.back().closed) move_to(Point{points_[starts_.back().first]});
    if (!coincide(points_.back(), to)) points_.push_back(to);
}

void Path::cubic_to(const Affine& transform, Point control1, Point control2, Point to) {
    const Point p1 = transform(control1), p2 = transform(control2), p3 = transform(to);
    if (starts_.empty()) move_to(p1);
    const Point p0 = starts_.back().closed ? points_[starts_.back().first] : points_.back();
    // The second differences bound the distance between the curve and equal steps on it.
    const float bend = std::max(std::hypot(p0.x - 2 * p1.x + p2.x, p0.y - 2 * p1.y + p2.y),
                                std::hypot(p1.x - 2 * p2.x + p3.x, p1.y - 2 * p2.y + p3.y));
    const int count = segment_count(std::sqrt(0.75f * bend / tolerance));
    for (int i = 1; i <= count; ++i) {
        const float t = static_cast<float>(i) / static_cast<float>(count), s = 1 - t;
        const float w0 = s * s * s, w1 = 3 * s * s * t, w2 = 3 * s * t * t, w3 = t * t * t;
        line_to({w0 * p0.x + w1 * p1.x + w2 * p2.x + w3 * p3.x, w0 * p0.y + w1 * p1.y + w2 * p2.y + w3 * p3.y});
    }
}

void Path::arc(const Affine& transform, Point center, Point radii, float start, float end, Turn turn) {
    float sweep = end - start;
    if (turn == Turn::Clockwise) {
        sweep = sweep >= 2 * pi ? 2 * pi : sweep - 2 * pi * std::floor(sweep / (2 * pi));
    } else {
        sweep = sweep <= -2 * pi ? -2 * pi : sweep - 2 * pi * std::ceil(sweep / (2 * pi));
    }
    const float radius = std::max(radii.x, radii.y) * transform.mean_scale();
    const float step = 2 * std::acos(std::clamp(1 - tolerance / std::max(radius, tolerance), 0.0f, 1.0f));
    const int count = segment_count(std::abs(sweep) / step);
    for (int i = 0; i <= count; ++i) {
        const float angle = start + sweep * static_cast<float>(i) / static_cast<float>(count);
        line_to(transform({center.x + radii.x * std::cos(angle), center.y + radii.y * std::sin(angle)}));
    }
}

void Path::close() {
    if (!starts_.empty()) starts_.back().closed = true;
}

void Path::add_rect(const Affine& transform, const Rect& rect) {
    move_to(transform({rect.x, rect.y}));
    line_to(transform({rect.x + rect.width, rect.y}));
    line_to(transform({rect.x + rect.width, rect.y + rect.height}));
    line_to(transform({rect.x, rect.y + rect.height}));
    close();
    starts_.back().is_box = transform.is_upright();
}

void Path::add_rounded_rect(const Affine& transform, const Rect& rect, const float (&radii)[4]) {
    const float largest = std::min(std::abs(rect.width), std::abs(rect.height)) / 2;
    const float left = std::min(rect.x, rect.x + rect.width), right = std::max(rect.x, rect.x + rect.width);
    const float top = std::min(rect.y, rect.y + rect.height), bottom = std::max(rect.y, rect.y + rect.height);
    const Point corners[4] = {{left, top}, {right, top}, {right, bottom}, {left, bottom}};
    const Point inwards[4] = {{1, 1}, {-1, 1}, {-1, -1}, {1, -1}};
    for (int i = 0; i < 4; ++i) {
        const float radius = std::clamp(radii[i], 0.0f, largest);
        const Point center = {corners[i].x + inwards[i].x * radius, corners[i].y + inwards[i].y * radius};
        const float start = pi + static_cast<float>(i) * pi / 2;
        if (i == 0) move_to(transform({left, top + radius}));
        if (radius * transform.mean_scale() < tolerance) {
            line_to(transform(corners[i]));
        } else {
            arc(transform, center, {radius, radius}, start, start + pi / 2, Turn::Clockwise);
        }
    }
    close();
    starts_.back().is_box = transform.is_upright();
}

void Path::add_ellipse(const Affine& transform, Point center, Point radii) {
    move_to(transform({center.x + radii.x, center.y}));
    arc(transform, center, radii, 0, 2 * pi, Turn::Clockwise);
    close();
}

std::span<const Point> Path::points_of(std::size_t index) const {
    const std::size_t first = starts_[index].first;
    const std::size_t end = index + 1 < starts_.size() ? starts_[index + 1].first : points_.size();
    return std::span(points_).subspan(first, end - first);
}

Path::Outline Path::outline(std::size_t index) const {
    auto points = points_of(index);
    const bool closed = starts_[index].closed;
    while (closed && points.size() > 1 && coincide(points.front(), points.back())) {
        points = points.first(points.size() - 1);
    }
    return {points, closed};
}

namespace {

/// Moves a shape's two ends along x or y, so that its edges, or those of its stroke, lie between pixels.
struct Snap {
    float low, high, low_shift = 0, high_shift = 0;

    Snap(float from, float to, float stroke_width) : low(std::min(from, to)), high(std::max(from, to)) {
        const float half = stroke_width / 2, new_half = stroke_width > 0 ? snapped_width(stroke_width) / 2 : 0;
        const float new_low = std::floor(low - half + 0.5f) + new_half;
        const float new_high = std::floor(high + half + 0.5f) - new_half;
        // What is thinner than a pixel would vanish or grow.
        if (low != high && (high - low < 1 || new_high <= new_low)) return;
        low_shift = new_low - low;
        high_shift = low == high ? low_shift : new_high - high;
    }

    float operator()(float value) const { return value + (2 * value < low + high ? low_shift : high_shift); }
};

}  // namespace

float snapped_width(float width) { return std::max(1.0f, std::round(width)); }

bool Path::snap_to_pixels(float stroke_width, Path& snapped) const {
    snapped.clear();
    for (std::size_t i = 0; i < starts_.size(); ++i) {
        const auto points = points_of(i);
        const bool is_line =
            points.size() == 2 && !starts_[i].closed && (points[0].x == points[1].x || points[0].y == points[1].y);
        if (!starts_[i].is_box && !(is_line && stroke_width > 0)) return false;
        Point low = points[0], high = points[0];
        for (const Point p : points) {
            low = {std::min(low.x, p.x), std::min(low.y, p.y)};
            high = {std::max(high.x, p.x), std::max(high.y, p.y)};
        }
        // The stroke's width lies across the line. Along the line, only its ends are snapped.
        const Snap x(low.x, high.x, is_line && low.x != high.x ? 0 : stroke_width);
        const Snap y(low.y, high.y, is_line && low.y != high.y ? 0 : stroke_width);
        snapped.starts_.push_back({snapped.points_.size(), starts_[i].closed, starts_[i].is_box});
        for (const Point p : points) snapped.points_.push_back({x(p.x), y(p.y)});
    }
    return true;
}

}  // namespace vg
