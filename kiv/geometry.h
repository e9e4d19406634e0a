#pragma once

#include <algorithm>

namespace kiv {

/// A point or a size in logical units, y down.
struct Vector2f {
    float x = 0;
    float y = 0;

    friend constexpr Vector2f operator+(Vector2f a, Vector2f b) { return {a.x + b.x, a.y + b.y}; }
    friend constexpr Vector2f operator-(Vector2f a, Vector2f b) { return {a.x - b.x, a.y - b.y}; }
    friend constexpr Vector2f operator-(Vector2f a) { return {-a.x, -a.y}; }
    friend constexpr Vector2f operator*(Vector2f a, float factor) { return {a.x * factor, a.y * factor}; }
    friend constexpr Vector2f operator*(float factor, Vector2f a) { return a * factor; }
    friend constexpr Vector2f operator/(Vector2f a, float divisor) { return {a.x / divisor, a.y / divisor}; }
    constexpr Vector2f& operator+=(Vector2f b) { return *this = *this + b; }
    constexpr Vector2f& operator-=(Vector2f b) { return *this = *this - b; }
    friend constexpr bool operator==(Vector2f, Vector2f) = default;
};

/// The directions in which things are laid out, for code that does the same for widths and heights.
enum class Axis { x, y };

constexpr float& along(Vector2f& vector, Axis axis) { return axis == Axis::x ? vector.x : vector.y; }
constexpr float along(const Vector2f& vector, Axis axis) { return axis == Axis::x ? vector.x : vector.y; }

/// Given by its top left and bottom right corner.
struct Rectangle {
    Vector2f min;
    Vector2f max;

    constexpr float width() const { return max.x - min.x; }
    constexpr float height() const { return max.y - min.y; }
    constexpr Vector2f size() const { return max - min; }
    constexpr Vector2f center() const { return (min + max) * 0.5F; }
    constexpr bool empty() const { return !(min.x < max.x && min.y < max.y); }
    /// Points on an edge are outside.
    constexpr bool contains(Vector2f point) const {
        return min.x < point.x && point.x < max.x && min.y < point.y && point.y < max.y;
    }
    constexpr Rectangle intersection(const Rectangle& other) const {
        return {{std::max(min.x, other.min.x), std::max(min.y, other.min.y)},
                {std::min(max.x, other.max.x), std::min(max.y, other.max.y)}};
    }
    constexpr Rectangle moved_by(Vector2f offset) const { return {min + offset, max + offset}; }
    friend constexpr bool operator==(const Rectangle&, const Rectangle&) = default;
};

/// Space along the four edges of a box.
struct Margins {
    float top = 0;
    float right = 0;
    float bottom = 0;
    float left = 0;

    constexpr Vector2f top_left() const { return {left, top}; }
    /// What the margins take away in width and height.
    constexpr Vector2f size() const { return {left + right, top + bottom}; }
};

}  // namespace kiv
