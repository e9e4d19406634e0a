#pragma once

#include <cstdint>
#include <functional>

#include "kiv/Popup.h"

namespace kiv {
class Button;
class Checkbox;
class PieMenu;
class Theme;
}  // namespace kiv

namespace quillfaren::ui::components {

/// A ring in which the user picks the settings to copy. The Return key copies them, or all if none is picked. Main
/// thread only.
class CopyPopup final : public kiv::Popup {
public:
    /// `remembered` holds the vantrel::adjustment_groups that start as picked.
    CopyPopup(std::uint64_t remembered, const kiv::Theme& theme);

    /// Either callback runs after the popup has closed. `groups` is never 0.
    std::function<void(std::uint64_t groups, bool remember)> on_copy;
    std::function<void()> on_copy_all;

    kiv::PieMenu* menu = nullptr;
    kiv::Checkbox* remember_checkbox = nullptr;
    kiv::Button* copy_all_button = nullptr;

private:
    std::uint64_t picked_groups() const;
    void copy_picked();
};

}  // namespace quillfaren::ui::components
