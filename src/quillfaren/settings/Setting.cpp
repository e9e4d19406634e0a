#include "quillfaren/settings/Setting.h"

#include "quillfaren/text/text.h"
#include "vantrel/common/type_name.h"

namespace quillfaren {

Setting::Setting(std::string setting_key) : key(std::move(setting_key)), display_name(key) {}

std::string Setting::type_name() const {
    return custom_type_name.empty() ? vantrel::pretty_type_name(vantrel::demangle(type().name())) : custom_type_name;
}

namespace {

/// Stores what was read, or passes on why nothing was.
template <typename T>
vantrel::Result<void> set_parsed(SettingT<T>& setting, vantrel::Result<T> value) {
    if (!value) return value.error();
    setting.set(*std::move(value));
    return {};
}

}  // namespace

vantrel::Result<void> BoolSetting::parse(const std::string& text) { return set_parsed(*this, parse_bool(text)); }
std::string BoolSetting::value_to_string(const bool& any_value) const { return to_text(any_value); }

vantrel::Result<void> StringSetting::parse(const std::string& text) {
    set(text);
    return {};
}
std::string StringSetting::value_to_string(const std::string& any_value) const { return any_value; }

IntSetting::IntSetting(std::string setting_key, int initial, int minimum, int maximum)
    : SettingT(std::move(setting_key), initial), min(minimum), max(maximum) {}
vantrel::Result<void> IntSetting::parse(const std::string& text) { return set_parsed(*this, parse_int(text)); }
std::string IntSetting::value_to_string(const int& any_value) const { return to_text(any_value); }

FloatSetting::FloatSetting(std::string setting_key, float initial, float minimum, float maximum)
    : SettingT(std::move(setting_key), initial), min(minimum), max(maximum) {}
vantrel::Result<void> FloatSetting::parse(const std::string& text) { return set_parsed(*this, parse_float(text)); }
std::string FloatSetting::value_to_string(const float& any_value) const { return to_text(any_value); }

}  // namespace quillfaren
