#include "quillfaren/text/text.h"

#include <gtest/gtest.h>

namespace quillfaren {
namespace {

using Pieces = std::vector<std::string_view>;

TEST(Text, split) {
    EXPECT_EQ(split("one   two", ' '), (Pieces{"one", "two"}));
    EXPECT_EQ(split("one   two", ' ', 32, EmptyPieces::keep), (Pieces{"one", "", "", "two"}));
    EXPECT_EQ(split("a b c", ' ', 2), (Pieces{"a", "b"}));
    EXPECT_EQ(split("", ',', 32, EmptyPieces::keep), Pieces{""});
}

TEST(Text, sanitize_filename) {
    const struct {
        const char* name;
        std::string_view input;
        std::size_t max_length;
        std::string_view expected;
    } cases[] = {
        {"a run of forbidden characters becomes one", "a:?b", 250, "a_b"},
        {"no way out of the folder", "../../x", 250, ".._.._x"},
        {"nothing left", "...", 250, "file"},
        {"blanks and dots at the ends", "  name. .", 250, "name"},
        {"device name", "con.json", 250, "_con.json"},
        {"no device name", "COM10.json", 250, "COM10.json"},
        {"cuts no character", "ab\u20ac.json", 4, "ab"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(sanitize_filename(c.input, '_', c.max_length), c.expected);
    }
}

}  // namespace
}  // namespace quillfaren
