#pragma once

#include "kiv/geometry.h"

namespace kiv {

/// What the user or the developer may set for a window's interface.
struct Settings {
    enum class Quality : int { Low = 0, Medium = 1, High = 2 };

    /// The root follows the window's size.
    bool auto_size = true;
    /// Frames wait for the screen. Takes effect with Gui::handle_resize.
    bool vertical_sync = false;
    /// 1 outlines and names containers, 2 also shows each child's rectangle and its visible part.
    int debug_draw = 0;
    /// 1 prints the tree after each layout pass; 2 and 3 also trace how grids find their sizes.
    int debug_layout = 0;
    /// Scales the interface, on top of the desktop's own scale. Where the window would hold less than `least_size`, in
    /// logical units, the Gui takes a smaller scale, but not below 1.
    float ui_scale = 1.0F;
    Vector2f least_size;
    /// Scrollers multiply every wheel step by both factors, whether it scrolls sideways or up and down.
    float wheel_factors[2] = {1.0F, 1.0F};
    bool invert_wheel_x = false;
    bool invert_wheel_y = false;
    Quality quality = Quality::High;
};

}  // namespace kiv
