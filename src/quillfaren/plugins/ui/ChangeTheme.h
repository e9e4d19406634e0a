#pragma once

#include "quillfaren/Plugin.h"

namespace quillfaren::plugins::ui {

/// "theme modern|blender" replaces the theme of the interface, "theme dark|light|auto" sets its colour scheme.
class ChangeTheme final : public Plugin {
public:
    explicit ChangeTheme(Application& owner);
};

}  // namespace quillfaren::plugins::ui
