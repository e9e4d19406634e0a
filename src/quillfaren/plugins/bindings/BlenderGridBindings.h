#pragma once

#include "quillfaren/Plugin.h"

namespace quillfaren::plugins::bindings {

/// A place for keys that the Grid has only in the Blender scheme. Binds none so far. Keys that change sliders work in
/// Develop too, and belong to blender::BlenderDevelopBindings.
class BlenderGridBindings final : public Plugin {
public:
    explicit BlenderGridBindings(Application& owner) : Plugin(owner, "GridKeyboardBindings") {
        event_mask = keyboard_input | mouse_input;
    }
};

}  // namespace quillfaren::plugins::bindings
