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
}

void Path::add_ellipse(const Affine& transform, Point center, Point radii) {
    move_to(transform({center.x + radii.x, center.y}));
    arc(transform, center, radii, 0, 2 * pi, Turn::Clockwise);
    close();
}

Path::Outline Path::outline(std::size_t index) const {
    const auto [first, closed] = starts_[index];
    std::size_t end = index + 1 < starts_.size() ? starts_[index + 1].first : points_.size();
    while (closed && end - first > 1 && coincide(points_[first], points_[end - 1])) --end;
    return {std::span(points_).subspan(first, end - first), closed};
}

}  // namespace vg
