#include "quillfaren/ui/components/setting_editors.h"

#include <fmt/format.h>

#include <memory>

#include "kiv/widgets/Checkbox.h"
#include "kiv/widgets/Combobox.h"
#include "kiv/widgets/Label.h"
#include "kiv/widgets/Slider.h"
#include "kiv/widgets/TextField.h"
#include "quillfaren/settings/EnumSetting.h"
#include "quillfaren/settings/Setting.h"

namespace quillfaren::ui::components {
namespace {

template <typename Widget, typename Show>
SettingEditor editor_of(std::unique_ptr<Widget> widget, Show show) {
    Widget* const shown = widget.get();
    return {.widget = std::move(widget), .refresh = [shown, show] { show(*shown); }};
}

SettingEditor create_checkbox(BoolSetting& setting) {
    auto checkbox = std::make_unique<kiv::Checkbox>();
    checkbox->on_toggle = [&setting](bool checked) { setting.set(checked); };
    return editor_of(std::move(checkbox), [&setting](kiv::Checkbox& shown) { shown.checked = setting.get(); });
}

template <typename NumberSetting>
SettingEditor create_slider(NumberSetting& setting) {
    using Number = decltype(setting.get());
    auto slider = std::make_unique<kiv::Slider>();
    if constexpr (std::is_integral_v<Number>) {
        slider->set_step(1);
    } else {
        slider->drag_speed = setting.step;
        slider->decimals = setting.decimals;
    }
    slider->min = static_cast<float>(setting.min);
    slider->max = static_cast<float>(setting.max);
    slider->default_value = static_cast<float>(setting.get_default());
    if (setting.unit != nullptr) slider->suffix = std::string(" ") + setting.unit;
    slider->on_change = [&setting](bool /*committed*/, float value) {
        // A click without a drag must not round a value that was typed.
        if (value != static_cast<float>(setting.get())) setting.set(static_cast<Number>(value));
    };
    if (setting.slider_setup) setting.slider_setup(*slider);
    return editor_of(std::move(slider),
                     [&setting](kiv::Slider& shown) { shown.value = static_cast<float>(setting.get()); });
}

SettingEditor create_text_field(StringSetting& setting) {
    auto field = std::make_unique<kiv::TextField>();
    field->on_tab = field->on_focus_lost = [&setting, typed = field.get()] {
        if (typed->text() != setting.get()) setting.set(typed->text());
    };
    return editor_of(std::move(field), [&setting](kiv::TextField& shown) { shown.set_text(setting.get()); });
}

SettingEditor create_combobox(EnumSettingI& setting) {
    auto combobox = std::make_unique<kiv::Combobox>();
    // The ids count from 0, like the options.
    for (std::size_t i = 0; i < setting.num_options(); ++i) {
        const std::string& suffix = setting.option_suffix(i);
        combobox->add_option(setting.option_display_name(i) + (suffix.empty() ? "" : " " + suffix));
    }
    combobox->on_select = [&setting](int id) { setting.select(static_cast<std::size_t>(id)); };
    return editor_of(std::move(combobox), [&setting](kiv::Combobox& shown) {
        if (setting.num_options() > 0) shown.select(static_cast<int>(setting.selected_index()));
    });
}

}  // namespace

SettingEditor create_editor(Setting& setting) {
    if (auto* const flag = dynamic_cast<BoolSetting*>(&setting)) return create_checkbox(*flag);
    if (auto* const whole = dynamic_cast<IntSetting*>(&setting)) return create_slider(*whole);
    if (auto* const number = dynamic_cast<FloatSetting*>(&setting)) return create_slider(*number);
    if (auto* const text = dynamic_cast<StringSetting*>(&setting)) return create_text_field(*text);
    if (auto* const choice = dynamic_cast<EnumSettingI*>(&setting)) return create_combobox(*choice);
    return editor_of(std::make_unique<kiv::Label>(),
                     [&setting](kiv::Label& shown) { shown.set_text(setting.to_display_string()); });
}

std::string default_text(const Setting& setting) {
    // Leaves out the zeros that fill up the stored text.
    if (const auto* const number = dynamic_cast<const FloatSetting*>(&setting)) {
        return fmt::format("{}", number->get_default());
    }
    return setting.default_to_display_string();
}

}  // namespace quillfaren::ui::components
