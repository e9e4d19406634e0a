#pragma once

#include <Eigen/Core>
#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

/// Curves that the user draws through points, for the tables that the shaders read.
namespace vantrel::curves {

/// Samples of a curve's table, at equal steps: the first at the domain's lowest x, and the last at its highest.
inline constexpr std::size_t table_size = 256;

/// A curve through control points. A curve editor changes the points in place and then sets `dirty`.
///
/// The functions of `create_function` refer to the curve: they see every later change and must not outlive it. Outside
/// the domain they are constant.
class Curve {
public:
    virtual ~Curve() = default;
    Curve(const Curve&) = delete;
    Curve& operator=(const Curve&) = delete;

    /// Corners of the domain.
    Eigen::Vector2f min{0, 0};
    Eigen::Vector2f max{1, 1};
    std::uint64_t min_points = 0;
    std::uint64_t max_points = 100;
    /// Sorted by x.
    std::vector<Eigen::Vector2f> points;
    /// What reset(false) restores.
    std::vector<Eigen::Vector2f> default_points;
    /// Points may not pass their neighbours.
    bool ordered = true;
    /// The points changed since the table was made.
    bool dirty = true;

    /// The curve's shape before any edit.
    virtual std::function<float(float)> create_default_function() = 0;
    /// The curve's present shape.
    virtual std::function<float(float)> create_function();
    /// Empties the points (true) or restores the default ones.
    virtual void reset(bool clear);

    /// The result of create_function, made once.
    const std::function<float(float)>& get_function();

    /// The curve as the shaders get it, made anew when `dirty`.
    std::span<const float, table_size> table();

protected:
    Curve() = default;

    virtual void compile(std::span<float, table_size> samples) const = 0;
    float x_of_sample(int index) const {
        return min.x() + (max.x() - min.x()) * static_cast<float>(index) / static_cast<float>(table_size - 1);
    }

private:
    float evaluate(float x);

    std::array<float, table_size> table_{};
    std::function<float(float)> function_;
};

}  // namespace vantrel::curves
