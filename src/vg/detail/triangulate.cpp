#include "vg/detail/triangulate.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace vg {
namespace {

/// Positive when the way a → b → c turns clockwise on the screen.
float turn(Point a, Point b, Point c) { return (b.x - a.x) * (c.y - b.y) - (b.y - a.y) * (c.x - b.x); }

/// The edges belong to the triangle. Its corners go clockwise.
bool is_inside(Point p, Point a, Point b, Point c) {
    return turn(a, b, p) >= 0 && turn(b, c, p) >= 0 && turn(c, a, p) >= 0;
}

/// The position in `ring` of a corner that can be seen from `from`, a point inside the ring: no edge crosses the line
/// between them. (David Eberly, "Triangulation by Ear Clipping", section 3.)
std::size_t find_visible_corner(std::span<const Point> points, const std::vector<std::uint32_t>& ring, Point from) {
    float nearest = std::numeric_limits<float>::infinity();
    std::size_t found = 0;
    for (std::size_t i = 0; i < ring.size(); ++i) {
        const std::size_t next = (i + 1) % ring.size();
        const Point a = points[ring[i]], b = points[ring[next]];
        if (a.y == b.y || std::min(a.y, b.y) > from.y || std::max(a.y, b.y) < from.y) continue;
        const float x = a.x + (from.y - a.y) / (b.y - a.y) * (b.x - a.x);
        if (x < from.x || x >= nearest) continue;
        nearest = x;
        found = a.x > b.x ? i : next;
    }

    // Corners in the triangle of `from`, `hit` and `end` may hide `end`. The one with the flattest slope is visible.
    const Point hit = {nearest, from.y}, end = points[ring[found]];
    const bool below = end.y > from.y;
    float flattest = std::numeric_limits<float>::infinity();
    std::size_t best = found;
    for (std::size_t i = 0; i < ring.size(); ++i) {
        const Point p = points[ring[i]];
        if (p == end || p.x < from.x) continue;
        if (!(below ? is_inside(p, from, hit, end) : is_inside(p, from, end, hit))) continue;
        const float slope = std::abs(p.y - from.y) / std::max(p.x - from.x, 1e-6f);
        if (slope < flattest) {
            flattest = slope;
            best = i;
        }
    }
    return best;
}

/// Cuts the ring open at a corner that the hole's rightmost corner can see, and inserts the way around the hole there.
void join_hole(std::span<const Point> points, std::vector<std::uint32_t>& ring, std::vector<std::uint32_t> hole) {
    const auto right = std::max_element(hole.begin(), hole.end(),
                                        [&](std::uint32_t a, std::uint32_t b) { return points[a].x < points[b].x; });
    std::rotate(hole.begin(), right, hole.end());
    const std::size_t at = find_visible_corner(points, ring, points[hole.front()]);
    hole.push_back(hole.front());
    hole.push_back(ring[at]);
    ring.insert(ring.begin() + static_cast<std::ptrdiff_t>(at) + 1, hole.begin(), hole.end());
}

}  // namespace

std::vector<std::uint32_t> triangulate(std::span<const Point> points, std::vector<std::uint32_t> ring,
                                       std::vector<std::vector<std::uint32_t>> holes) {
    const auto rightmost = [&](const std::vector<std::uint32_t>& hole) {
        float x = -std::numeric_limits<float>::infinity();
        for (const std::uint32_t index : hole) x = std::max(x, points[index].x);
        return x;
    };
    std::sort(holes.begin(), holes.end(), [&](const auto& a, const auto& b) { return rightmost(a) > rightmost(b); });
    for (auto& hole : holes) join_hole(points, ring, std::move(hole));

    std::vector<std::uint32_t> triangles;
    triangles.reserve(ring.size() * 3);
    const auto is_ear = [&](std::size_t i) {
        const std::size_t count = ring.size();
        const Point a = points[ring[(i + count - 1) % count]], b = points[ring[i]], c = points[ring[(i + 1) % count]];
        if (turn(a, b, c) <= 0) return false;
        return std::none_of(ring.begin(), ring.end(), [&](std::uint32_t index) {
            const Point p = points[index];
            return p != a && p != b && p != c && is_inside(p, a, b, c);
        });
    };
    std::size_t i = 0, refused = 0;
    while (ring.size() > 2) {
        const std::size_t count = ring.size();
        i %= count;
        // Without any ear left the edges cross or have no area: cut on regardless, so that the work ends.
        if (is_ear(i) || refused == count) {
            const std::size_t before = (i + count - 1) % count, after = (i + 1) % count;
            triangles.insert(triangles.end(), {ring[before], ring[i], ring[after]});
            ring.erase(ring.begin() + static_cast<std::ptrdiff_t>(i));
            refused = 0;
        } else {
            ++i;
            ++refused;
        }
    }
    return triangles;
}

}  // namespace vg
