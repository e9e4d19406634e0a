#include "quillfaren/desktop/reveal_in_file_manager.h"

#include <gtest/gtest.h>
#include <sys/wait.h>

#include <cstdlib>
#include <fstream>
#include <thread>

namespace quillfaren {
namespace {

namespace fs = std::filesystem;

TEST(FileUri, keeps_every_name_in_one_piece) {
    EXPECT_EQ(file_uri("/photos/IMG_1.NEF"), "file:///photos/IMG_1.NEF");
    EXPECT_EQ(file_uri("/50% off, #1?.nef"), "file:///50%25%20off%2C%20%231%3F.nef");
    EXPECT_EQ(file_uri("/\u00E9"), "file:///%C3%A9");
}

TEST(RevealInFileManager, does_not_wait_for_a_file_manager_that_stays_open) {
    const auto folder = fs::temp_directory_path() / ("reveal." + std::to_string(::getpid()));
    fs::create_directory(folder);
    const auto write_program = [&](const char* name, const char* script) {
        std::ofstream(folder / name) << "#!/bin/sh\n" << script;
        fs::permissions(folder / name, fs::perms::owner_all);
    };
    write_program("dbus-send", "exit 1");
    // Stays open until the test has removed it.
    write_program("xdg-open", R"(
echo "$1" > "$0.opened"
for tenth in $(seq 200); do [ -e "$0" ] || exit; sleep 0.1; done
touch "$0.closed")");
    const std::string path = std::getenv("PATH");
    ::setenv("PATH", (folder.string() + ":" + path).c_str(), 1);
    reveal_in_file_manager(folder / "dbus-send");
    ::setenv("PATH", path.c_str(), 1);

    EXPECT_FALSE(fs::exists(folder / "xdg-open.closed"));
    EXPECT_EQ(::waitpid(-1, nullptr, WNOHANG), -1) << "a child is left that will be a zombie";
    std::string opened;
    for (int tenths = 0; tenths < 200 && opened.empty(); ++tenths) {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        std::ifstream file(folder / "xdg-open.opened");
        std::getline(file, opened);
    }
    EXPECT_EQ(opened, folder.string());
    fs::remove_all(folder);
}

}  // namespace
}  // namespace quillfaren
