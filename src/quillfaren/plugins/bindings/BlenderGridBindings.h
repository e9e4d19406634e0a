#pragma once

#include "quillfaren/Plugin.h"

namespace quillfaren::plugins::bindings {

/// The place for keys that only the Blender scheme has in the Grid. Those that change sliders work in Develop too, and
/// belong to blender::BlenderDevelopBindings.
class BlenderGridBindings final : public Plugin {
public:
    explicit BlenderGridBindings(Application& owner) : Plugin(owner, "GridKeyboardBindings") {
        event_mask = keyboard_input | mouse_input;
    }
};

}  // namespace quillfaren::plugins::bindings
