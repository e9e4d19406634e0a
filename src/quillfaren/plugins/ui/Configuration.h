#pragma once

#include "quillfaren/Plugin.h"

namespace quillfaren::plugins::ui {

/// Keeps the Configuration workspace up to date, whoever changes a setting.
class Configuration final : public Plugin {
public:
    explicit Configuration(Application& owner);

    void e_setting_changed(const Setting& setting) override;
};

}  // namespace quillfaren::plugins::ui
