#pragma once

#include "quillfaren/Plugin.h"

namespace quillfaren::plugins::bindings {

/// Rates and rejects photos with single keys.
class RatingBindings final : public Plugin {
public:
    explicit RatingBindings(Application& owner);
};

}  // namespace quillfaren::plugins::bindings
