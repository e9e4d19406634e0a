#pragma once

#include <cstdint>

#include "quillfaren/Plugin.h"

namespace quillfaren::plugins::bindings {

/// The Grid's keys, and its zoom with Ctrl and the mouse wheel.
class GridBindings final : public Plugin {
public:
    explicit GridBindings(Application& owner);

    bool input_event(const SDL_Event& event) override;

private:
    void zoom(const SDL_Event& wheel);

    std::uint64_t last_wheel_time_ns_ = 0;
    /// Parts of notches, as touchpads send them, that were not enough for a step yet.
    float wheel_zoom_ = 0;
};

}  // namespace quillfaren::plugins::bindings
