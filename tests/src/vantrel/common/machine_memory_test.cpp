#include "vantrel/common/machine_memory.h"

#include <gtest/gtest.h>

#include <fstream>

#include "tests/TemporaryFolder.h"

namespace vantrel {
namespace {

TEST(MachineMemory, heeds_swap_space_and_the_limit_of_the_control_group) {
    const TemporaryFolder root;
    const auto group = root / "sys/fs/cgroup/user.slice/app";
    std::filesystem::create_directories(group);
    std::filesystem::create_directories(root / "proc/self");
    std::ofstream(root / "proc/self/cgroup") << "4:memory:/other\n0::/user.slice/app\n";
    EXPECT_EQ(read_machine_memory(root).free_bytes, unlimited_memory) << "nothing is known";

    std::ofstream(root / "proc/meminfo") << "MemTotal:        8000 kB\nMemFree:          100 kB\n"
                                            "MemAvailable:    5000 kB\nHugePages_Total:     0\nSwapFree:  1000 kB\n";
    std::ofstream(root / "proc/self/status")
        << "VmRSS:  900 kB\nRssAnon:  300 kB\nRssFile:  580 kB\nRssShmem:  20 kB\n";
    const struct {
        const char* limit;
        std::uint64_t total_kibibytes, free_kibibytes;
    } cases[] = {{"max", 8000, 6000}, {"7168000", 7000, 6000}, {"4096000", 4000, 4000}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.limit);
        std::ofstream(group / "memory.max") << c.limit << '\n';
        const MachineMemory memory = read_machine_memory(root);
        EXPECT_EQ(memory.total_bytes, c.total_kibibytes * 1024);
        EXPECT_EQ(memory.free_bytes, c.free_kibibytes * 1024);
        EXPECT_EQ(memory.free_ram_bytes, std::min<std::uint64_t>(c.free_kibibytes, 5000) * 1024);
        EXPECT_EQ(memory.own_bytes, 320U * 1024);
    }
}

}  // namespace
}  // namespace vantrel
