#include "vantrel/common/atomic_file.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <fstream>
#include <iterator>

namespace vantrel {
namespace {

namespace fs = std::filesystem;

class AtomicFile : public testing::Test {
protected:
    AtomicFile() {
        std::string pattern = (fs::temp_directory_path() / "atomic_file.XXXXXX").string();
        folder = ::mkdtemp(pattern.data());
    }
    ~AtomicFile() override { fs::remove_all(folder); }

    static std::string read(const fs::path& path) {
        std::ifstream file(path, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    fs::path folder;
};

TEST_F(AtomicFile, replaces_the_content_and_keeps_permissions_and_links) {
    const auto path = folder / "edits.qfa";
    ASSERT_TRUE(write_file_atomically(path, std::string_view{"old"}));
    fs::permissions(path, fs::perms::owner_read | fs::perms::owner_write);
    fs::create_symlink(path, folder / "link");

    ASSERT_TRUE(write_file_atomically(folder / "link", std::string_view{"new"}));

    EXPECT_EQ(read(path), "new");
    EXPECT_TRUE(fs::is_symlink(folder / "link"));
    EXPECT_EQ(fs::status(path).permissions(), fs::perms::owner_read | fs::perms::owner_write);
}

TEST_F(AtomicFile, new_files_get_the_permissions_that_the_users_mask_leaves) {
    for (const unsigned mask : {0002U, 0077U}) {
        const auto path = folder / std::to_string(mask);
        const auto before = ::umask(mask);
        const auto written = write_file_atomically(path, std::string_view{"new"});
        ::umask(before);
        ASSERT_TRUE(written);
        EXPECT_EQ(fs::status(path).permissions(), static_cast<fs::perms>(0666 & ~mask));
    }
}

TEST_F(AtomicFile, a_full_disk_leaves_the_old_file_whole) {
    const auto path = folder / "edits.qfa";
    ASSERT_TRUE(write_file_atomically(path, std::string_view{"old"}));

    // A size limit makes write() fail part of the way, as a full disk does.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit before{};
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit small{.rlim_cur = 100, .rlim_max = before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    const auto written = write_file_atomically(path, std::string(1000, 'x'));
    setrlimit(RLIMIT_FSIZE, &before);

    ASSERT_FALSE(written);
    EXPECT_EQ(written.error().system_error, std::errc::file_too_large);
    EXPECT_EQ(read(path), "old");
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 1) << "a temporary file stayed behind";
}

TEST_F(AtomicFile, removes_the_temporary_files_of_dead_processes_only) {
    // No process has a number above 2²².
    const auto abandoned = folder / ".a.jpg.0.quillfaren-5000000";
    const auto in_use = folder / (".b.jpg.0.quillfaren-" + std::to_string(::getppid()));
    const auto users = folder / ".notes.5000000-1";
    for (const auto& path : {abandoned, in_use, users}) std::ofstream(path) << "data";
    ASSERT_TRUE(write_file_atomically(folder / "c.jpg", std::string_view{"new"}));
    EXPECT_FALSE(fs::exists(abandoned));
    EXPECT_TRUE(fs::exists(in_use));
    EXPECT_TRUE(fs::exists(users));
}

TEST_F(AtomicFile, damaged_files_are_set_aside_under_free_names) {
    const auto path = folder / "config.json";
    for (const char* content : {"first", "second"}) {
        ASSERT_TRUE(write_file_atomically(path, std::string_view{content}));
        ASSERT_TRUE(set_damaged_file_aside(path));
    }
    EXPECT_FALSE(fs::exists(path));
    EXPECT_EQ(read(folder / "config.json.damaged"), "first");
    EXPECT_EQ(read(folder / "config.json.damaged-2"), "second");
}

}  // namespace
}  // namespace vantrel
