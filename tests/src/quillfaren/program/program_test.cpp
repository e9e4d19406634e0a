#include <gmock/gmock.h>
#include <spawn.h>
#include <sys/wait.h>

#include <filesystem>
#include <fstream>
#include <nlohmann/json.hpp>
#include <thread>

#include "tests/src/quillfaren/program/close_window.h"
#include "vantrel/common/resource_path.h"

namespace quillfaren {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using namespace std::chrono_literals;

/// Runs the program as a user does, from a folder of the user's with a data folder of its own.
class Program : public testing::Test {
protected:
    Program() {
        std::string pattern = (fs::temp_directory_path() / "program.XXXXXX").string();
        folder = ::mkdtemp(pattern.data());
        settings_file = folder / "data/Tolm Orvast/Quillfaren/config.json";
        fs::create_directories(settings_file.parent_path());
    }
    ~Program() override { fs::remove_all(folder); }

    void start(const std::string& arguments) {
        const auto command = "cd '" + folder.string() + "' && XDG_DATA_HOME='" + (folder / "data").string() +
                             "' QF_NO_MESSAGE_BOX=1 exec '" + vantrel::resource_path("quillfaren").string() + "' " +
                             arguments + " > output 2>&1";
        const char* shell[] = {"sh", "-c", command.c_str(), nullptr};
        ASSERT_EQ(::posix_spawn(&process, "/bin/sh", nullptr, nullptr, const_cast<char**>(shell), environ), 0);
    }
    /// Returns the exit code, or a negative number for a crash.
    int wait() const {
        int status = 0;
        ::waitpid(process, &status, 0);
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }
    std::string output() const {
        std::ifstream file(folder / "output");
        return {std::istreambuf_iterator<char>(file), {}};
    }
    /// Waits until the program has written the text.
    testing::AssertionResult writes(const std::string& text) const {
        for (int tenths = 0; tenths < 200; ++tenths) {
            if (output().find(text) != std::string::npos) return testing::AssertionSuccess();
            std::this_thread::sleep_for(100ms);
        }
        return testing::AssertionFailure() << "not in:\n" << output();
    }
    nlohmann::json settings() const { return nlohmann::json::parse(std::ifstream(settings_file)); }

    fs::path folder;
    fs::path settings_file;
    pid_t process = 0;
};

TEST_F(Program, answers_command_lines_without_a_window) {
    const struct {
        const char* arguments;
        int exit_code;
        const char* text;
    } cases[] = {
        {"--help", 0, "<file or folder>"},
        {"--nonsense", 1, "nonsense"},
        {"--compute", 1, "compute"},
        {"--verbosity loud", 1, "<file or folder>"},
        {"--verbosity qf=loud", 1, "Invalid verbosity: loud"},
        {"--verbosity qf=debug,nosuch=info", 1, "Logger not found: nosuch"},
        {"--verbosity qf=debug,verbose", 1, "Verbosity format violated"},
        {"no/such/folder", 1, "Path does not exist: "},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.arguments);
        start(c.arguments);
        EXPECT_EQ(wait(), c.exit_code);
        EXPECT_THAT(output(), HasSubstr(c.text));
        EXPECT_THAT(output(), testing::Not(HasSubstr("Window System")));
    }
}

TEST_F(Program, keeps_its_settings_from_one_run_to_the_next) {
    std::ofstream(settings_file) << "{damaged";
    start("--x11 --include-jpeg");
    ASSERT_TRUE(close_window("Quillfaren", 20s));
    EXPECT_EQ(wait(), 0);
    EXPECT_TRUE(fs::exists(settings_file.string() + ".damaged"));
    EXPECT_THAT(output(), HasSubstr("alive resources:"));
    EXPECT_EQ(settings().at("photo_include_jpeg"), "true");

    start("--x11 --frame-counter");
    ASSERT_TRUE(close_window("Quillfaren", 20s));
    EXPECT_EQ(wait(), 0);
    EXPECT_EQ(settings().at("photo_include_jpeg"), "true");
    EXPECT_EQ(settings().at("debug_rerender_indicator"), "true");
}

TEST_F(Program, opens_a_folder_that_lies_in_the_users_folder) {
    fs::create_directory(folder / "photos");
    for (const char* name : {"a.nef", "b.NEF", "notes.txt"}) {
        std::ofstream(folder / "photos" / name) << std::string(20'000, '\0');
    }
    start("--x11 photos");
    EXPECT_TRUE(writes("Opened " + (folder / "photos").string() + " with 2 photos."));
    ASSERT_TRUE(close_window("Quillfaren", 20s));
    EXPECT_EQ(wait(), 0);
}

}  // namespace
}  // namespace quillfaren
