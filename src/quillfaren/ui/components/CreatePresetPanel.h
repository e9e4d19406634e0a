#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "kiv/Container.h"

namespace kiv {
class Button;
class Checkbox;
class TextField;
}  // namespace kiv

namespace quillfaren::ui::components {

class BitsViz;

/// The form for a new preset: its name, and the groups of settings that it takes over. Main thread only.
class CreatePresetPanel final : public kiv::Container {
public:
    /// Style is ticked, and so is what the edit has changed, except for its crop. `changed_groups` are bits of
    /// vantrel::adjustment_groups.
    explicit CreatePresetPanel(std::uint64_t changed_groups);

    /// Gets the name and bits of vantrel::adjustment_groups, once the form is complete. May close the panel.
    std::function<void(const std::string& name, std::uint64_t groups)> on_save;

    kiv::TextField* name_field = nullptr;

private:
    enum class Emphasis { mark, mark_and_shake };

    void check_all(bool checked);
    /// Shows what is missing; true when nothing is.
    bool validate(Emphasis emphasis);
    void save();

    struct GroupCheckbox {
        kiv::Checkbox* checkbox;
        std::uint64_t group;
    };
    std::vector<GroupCheckbox> group_checkboxes_;
    BitsViz* bits_viz_ = nullptr;
    kiv::Button* save_button_ = nullptr;
};

}  // namespace quillfaren::ui::components
