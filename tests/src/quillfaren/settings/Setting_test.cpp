#include "quillfaren/settings/Setting.h"

#include <gtest/gtest.h>

#include "quillfaren/settings/EnumSetting.h"

namespace quillfaren {
namespace {

/// Parses a text and gives the storage text afterwards, or the message of the failure.
template <typename SettingKind>
std::string parsed(SettingKind& setting, const std::string& text) {
    const auto before = setting.to_string();
    const auto result = setting.parse(text);
    if (result) return setting.to_string();
    EXPECT_EQ(setting.to_string(), before) << "a refused text changed the value";
    return result.error().message;
}

TEST(Setting, reads_and_writes_texts) {
    BoolSetting on("on", false);
    IntSetting quality("quality", 80, 1, 100);
    FloatSetting factor("factor", 1.0f, 0.5f, 10.0f);
    const struct {
        Setting& setting;
        const char* text;
        const char* expected;
    } cases[] = {
        {on, "yes", "true"},
        {on, "0", "false"},
        {on, "TRUE", "not a boolean"},
        {on, " true", "not a boolean"},
        {quality, "+42", "42"},
        {quality, "007", "7"},
        {quality, "1000", "1000"},
        {quality, "-2147483648", "-2147483648"},
        {quality, "2147483648", "number out of range"},
        {quality, "", "null or empty string argument"},
        {quality, "-", "sign character only."},
        {quality, "+", "sign character only."},
        {quality, "+-1", "invalid input string"},
        {quality, "1 2", "invalid input string"},
        {quality, "1.5", "invalid input string"},
        {factor, "2.5", "2.500000"},
        {factor, "2,5", "not a number"},
        {factor, "1e3", "1000.000000"},
        {factor, "abc", "not a number"},
        {factor, "", "not a number"},
        {factor, "nan", "not a finite number"},
        {factor, "1e99", "not a finite number"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.setting.key + " from \"" + c.text + '"');
        EXPECT_EQ(parsed(c.setting, c.text), c.expected);
    }
}

TEST(Setting, lives_in_a_bound_variable_and_notifies_every_time) {
    float variable = 0.0f;
    FloatSetting setting("scale", 1.0f, 0.0f, 2.0f);
    setting.bind(variable);
    int notified = 0;
    setting.on_change = [&](const Setting& changed) {
        EXPECT_EQ(&changed, &setting);
        EXPECT_EQ(variable, setting.get());
        ++notified;
    };
    setting.set(2.0f);
    setting.set(2.0f);
    EXPECT_EQ(notified, 2);

    variable = 1.0f;
    EXPECT_EQ(setting.get(), 1.0f);
    EXPECT_TRUE(setting.is_default());
}

enum class Scheme { dark, light, automatic };

TEST(Setting, enumerations_are_stored_by_name) {
    EnumSettingT<Scheme> setting("ui_colorscheme", Scheme::automatic);
    setting.add_option({.value = Scheme::automatic, .name = "Auto", .display_name = "Follow the desktop"});
    setting.add_option({.value = Scheme::light, .name = "Light", .display_name = "Light"});

    EXPECT_EQ(setting.to_display_string(), "Follow the desktop");
    EXPECT_EQ(parsed(setting, "LIGHT"), "Light");
    EXPECT_EQ(parsed(setting, "light "), "light  not a valid argument for ui_colorscheme");
    EXPECT_EQ(setting.selected_index(), 1u);
    setting.select(0);
    EXPECT_EQ(setting.get(), Scheme::automatic);
    setting.set(Scheme::dark);
    EXPECT_EQ(setting.to_string(), "Auto") << "a value without an option is shown as the first one";
    EXPECT_THROW(setting.option_name(2), std::out_of_range);
}

}  // namespace
}  // namespace quillfaren
