#pragma once

#include "quillfaren/Plugin.h"

namespace quillfaren::plugins::bindings {

/// The keys of the Develop workspace: from photo to photo, panels, rotation, taking over the settings of the last
/// photo.
class DevelopBindings final : public Plugin {
public:
    explicit DevelopBindings(Application& owner);
};

}  // namespace quillfaren::plugins::bindings
