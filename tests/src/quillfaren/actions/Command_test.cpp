#include "quillfaren/actions/Command.h"

#include <stdexcept>

#include "tests/src/quillfaren/ApplicationFixture.h"

namespace quillfaren {
namespace {

using enum Command::Match;

TEST(Command, a_name_agrees_with_its_beginning_or_as_a_whole_word) {
    const struct {
        const char* name;
        const char* line;
        Command::Match expected;
    } cases[] = {
        {"export", "", none},
        {"export", "ex", partial},
        {"export", "export", full},
        {"export", "export 80", full},
        {"export", "exporter", none},
        {"copy", "copy_c", none},
        {"copy_crop", "copy_c", partial},
        {"e", "ex", none},
        {"reset", "Reset", none},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.name) + " from \"" + c.line + '"');
        EXPECT_EQ(match_command_name(c.name, c.line), c.expected);
    }
}

TEST(Command, arguments_are_the_words_after_the_name) {
    EXPECT_EQ(count_command_arguments(""), -1);
    EXPECT_EQ(count_command_arguments("theme  modern "), 1);
    EXPECT_EQ(get_command_argument("set key value", 0), "key");
    EXPECT_EQ(get_command_argument("set key value", -1), "value");
    EXPECT_THROW(get_command_argument("theme modern", 1), std::out_of_range);
    EXPECT_THROW(get_command_argument("theme modern", -2), std::out_of_range);
    EXPECT_THROW(get_command_argument("theme modern", -3), std::out_of_range);
}

class CommandInWorkspace : public ApplicationFixture {};

TEST_F(CommandInWorkspace, runs_and_completes_where_its_mask_allows) {
    FunctionCommand grid(grid_workspace, {"grid", "g"});
    FunctionCommand develop(develop_workspace, {"develop"});
    EXPECT_EQ(grid.matches("g", *application), full) << "the alias is complete";
    EXPECT_EQ(develop.matches("develop", *application), none);

    const auto completions = grid.complete("g", *application);
    ASSERT_EQ(completions.size(), 2u);
    EXPECT_EQ(completions[0].text, "g");
    EXPECT_EQ(completions[1].text, "grid");

    const auto refused = grid.execute("grid", *application);
    EXPECT_TRUE(refused.error);
    EXPECT_EQ(refused.message, "No callback for command: grid");
    const auto echo = make_command(
        all_workspaces, {"echo"}, [](const std::string& line, Application&) { return CommandResult{.message = line}; });
    EXPECT_EQ(echo->execute("echo now", *application).message, "echo now");
}

}  // namespace
}  // namespace quillfaren
