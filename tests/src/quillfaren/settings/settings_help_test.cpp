#include "quillfaren/settings/settings_help.h"

#include <gtest/gtest.h>

#include <nlohmann/json.hpp>

#include "quillfaren/settings/EnumSetting.h"

namespace quillfaren {
namespace {

TEST(SettingsHelp, describes_settings_and_their_choices) {
    enum class Size { small };
    EnumSettingT<Size> size("ui_size", Size::small);
    size.add_option({.value = Size::small, .name = "small", .display_name = "Small", .help = "hello, world"});
    BoolSetting on("ui_on", false);

    // The hashes are published test values of MurmurHash3.
    const auto expected = nlohmann::json::parse(R"([
        {"name": "ui_size", "display_name": "ui_size", "help": "", "hash": "00000000",
         "options": [{"name": "small", "display_name": "Small", "help": "hello, world", "hash": "149bbb7f"}]},
        {"name": "ui_on", "display_name": "ui_on", "help": "", "hash": "00000000"}])");
    EXPECT_EQ(nlohmann::json::parse(describe_settings({&size, &on})), expected);
    EXPECT_EQ(describe_settings({}), "null");
}

}  // namespace
}  // namespace quillfaren
