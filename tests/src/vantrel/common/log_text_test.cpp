#include "vantrel/common/log_text.h"

#include <gtest/gtest.h>

namespace vantrel::log {
namespace {

TEST(LogText, shows_what_could_steer_a_terminal_or_forge_a_line) {
    const struct {
        const char* text;
        const char* line;
    } cases[] = {
        {"Größe „M“\t\U000F0493.nef", "Größe „M“\t\U000F0493.nef"},
        {"\x1b[2J\x1b]0;title\a.nef", R"(\x1b[2J\x1b]0;title\x07.nef)"},
        {"a\n12:00 | forged\r\x7f", R"(a\n12:00 | forged\x0d\x7f)"},
        {"\x9b"
         "2J\xc2\x9b"
         "2J",
         R"(\x9b2J\u009b2J)"},
        {"nef.\u202egpj\u2028", R"(nef.\u202egpj\u2028)"},
        {"Done.\n", "Done."},
    };
    for (const auto& c : cases) EXPECT_EQ(in_one_line(c.text), c.line);
}

}  // namespace
}  // namespace vantrel::log
