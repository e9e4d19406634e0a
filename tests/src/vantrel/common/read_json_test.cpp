#include "vantrel/common/read_json.h"

#include <gmock/gmock.h>

#include <nlohmann/json.hpp>

namespace vantrel {
namespace {

TEST(ReadJson, refuses_what_is_damaged_or_beyond_the_limits) {
    const struct {
        const char* name;
        std::string text;
        /// Null for a text that is taken.
        const char* reason;
    } cases[] = {
        {"as deep as allowed", "[[[1]], {}]", nullptr},
        {"punctuation in a text", R"(["\"[[[[,,,,,,,,,,"])", nullptr},
        {"too deep", R"([{"a": [[]]}])", "3 levels"},
        {"too deep behind a backslash", R"(["\\", [[[]]]])", "3 levels"},
        {"too many values", "[1,2,3,4,5,6,7,8]", "8 values"},
        {"too long", std::string(40, ' ') + "1", "40 bytes"},
        {"a number that no double holds", "[1e999]", "overflow"},
        {"cut off", "[1,", "parse error"},
        {"empty", "", "parse error"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto document = parse_json(c.text, {.size_bytes = 40, .depth = 3, .value_count = 8});
        ASSERT_EQ(document.has_value(), c.reason == nullptr);
        if (c.reason) {
            EXPECT_THAT(document.error().reason, testing::HasSubstr(c.reason));
        }
    }
}

TEST(ReadJson, is_what_files_get) {
    EXPECT_EQ(readable_json({{"a", "\xFF"}}).value(), "{\n  \"a\": \"\uFFFD\"\n}");
    const nlohmann::json many(JsonLimits{}.value_count, 1);
    EXPECT_FALSE(readable_json(many));
}

}  // namespace
}  // namespace vantrel
