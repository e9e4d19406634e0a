#include "vantrel/common/utf8.h"

#include <gtest/gtest.h>

namespace vantrel::utf8 {
namespace {

TEST(Utf8, walks_any_bytes) {
    const struct {
        const char* name;
        std::string_view text;
        std::size_t characters;
        std::string_view sanitized;
    } cases[] = {
        {"empty", "", 0, ""},
        {"one to four bytes", "a\u00e9\u20ac\U0001F4F7", 4, "a\u00e9\u20ac\U0001F4F7"},
        {"cut off at the end", "a\xE2\x82", 3, "a\uFFFD\uFFFD"},
        {"stray continuation", "\x80z", 2, "\uFFFDz"},
        {"overlong slash", "\xC0\xAF", 2, "\uFFFD\uFFFD"},
        {"surrogate", "\xED\xA0\x80", 3, "\uFFFD\uFFFD\uFFFD"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(count(c.text), c.characters);
        EXPECT_EQ(sanitize(c.text), c.sanitized);
        std::size_t backwards = 0;
        for (std::size_t offset = c.text.size(); offset > 0; offset = previous(c.text, offset)) ++backwards;
        EXPECT_EQ(backwards, c.characters);
    }
}

TEST(Utf8, truncate_cuts_no_character) {
    EXPECT_EQ(truncate("a\u20acb", 3), "a");
    EXPECT_EQ(truncate("a\u20acb", 4), "a\u20ac");
    EXPECT_EQ(truncate("ab", 10), "ab");
}

}  // namespace
}  // namespace vantrel::utf8
