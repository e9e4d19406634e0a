#pragma once

#include <functional>
#include <map>
#include <string_view>
#include <vector>

#include "kiv/Container.h"

namespace kiv {
class Button;
class Label;
}  // namespace kiv

namespace quillfaren {

class Setting;

namespace ui::components {

/// A row for each setting, to change and to reset it, in the order of the keys and under a heading for each first word
/// of a key. Main thread only.
class SimpleConfigurationPanel final : public kiv::Container {
public:
    struct Row {
        kiv::Label* key_label = nullptr;
        kiv::Component* editor = nullptr;
        kiv::Button* reset_button = nullptr;
        std::function<void()> refresh;
    };

    SimpleConfigurationPanel();

    /// Replaces all rows. The settings must stay until the panel gets no more events.
    void build(std::vector<Setting*> settings);
    /// Shows the setting's value, and whether that is its default.
    void on_setting_changed(const Setting& setting);

    bool handle_event(kiv::Event event) override;

    const std::map<const Setting*, Row>& rows() const { return rows_; }

    /// The mouse has reached another setting's row; null when it has left the panel.
    std::function<void(const Setting*)> on_setting_hovered;

private:
    void add_heading(std::string_view prefix);
    void add_row(Setting& setting);
    void hover(const Setting* setting);

    std::map<const Setting*, Row> rows_;
    const Setting* hovered_setting_ = nullptr;
};

}  // namespace ui::components
}  // namespace quillfaren
