#include "vantrel/common/machine_memory.h"

#include <algorithm>
#include <fstream>
#include <string>

namespace vantrel {
namespace {

/// The limit of the process's own control group, of version 2.
std::uint64_t read_group_limit(const std::filesystem::path& root) {
    std::ifstream groups(root / "proc/self/cgroup");
    for (std::string line; std::getline(groups, line);) {
        if (!line.starts_with("0::/")) continue;
        // Without a limit the file says "max".
        std::ifstream file(root / "sys/fs/cgroup" / line.substr(4) / "memory.max");
        if (std::uint64_t limit_bytes = 0; file >> limit_bytes) return limit_bytes;
    }
    return unlimited_memory;
}

}  // namespace

MachineMemory read_machine_memory(const std::filesystem::path& root) {
    std::uint64_t total_bytes = 0, free_bytes = 0;
    std::ifstream table(root / "proc/meminfo");
    std::string name, unit;
    for (std::uint64_t kibibytes = 0; table >> name >> kibibytes && std::getline(table, unit);) {
        if (name == "MemTotal:") total_bytes = kibibytes * 1024;
        if (name == "MemAvailable:" || name == "SwapFree:") free_bytes += kibibytes * 1024;
    }
    if (total_bytes == 0) return {};
    const std::uint64_t limit_bytes = read_group_limit(root);
    return {std::min(total_bytes, limit_bytes), std::min(free_bytes, limit_bytes)};
}

}  // namespace vantrel
