#include "vantrel/common/machine_memory.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <initializer_list>
#include <string>
#include <string_view>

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

/// The sum of these rows, such as "MemTotal:".
std::uint64_t read_rows(const std::filesystem::path& table, std::initializer_list<std::string_view> names) {
    std::uint64_t sum_bytes = 0;
    std::ifstream file(table);
    for (std::string line; std::getline(file, line);) {
        const auto colon = line.find(':') + 1;
        if (std::ranges::count(names, std::string_view(line).substr(0, colon)) == 0) continue;
        sum_bytes += std::strtoull(line.c_str() + colon, nullptr, 10) * 1024;
    }
    return sum_bytes;
}

}  // namespace

MachineMemory read_machine_memory(const std::filesystem::path& root) {
    const std::uint64_t total_bytes = read_rows(root / "proc/meminfo", {"MemTotal:"});
    if (total_bytes == 0) return {};
    const std::uint64_t limit_bytes = read_group_limit(root);
    const std::uint64_t free_ram_bytes = read_rows(root / "proc/meminfo", {"MemAvailable:"});
    const std::uint64_t free_bytes = read_rows(root / "proc/meminfo", {"SwapFree:"}) + free_ram_bytes;
    return {.total_bytes = std::min(total_bytes, limit_bytes),
            .free_bytes = std::min(free_bytes, limit_bytes),
            .free_ram_bytes = std::min(free_ram_bytes, limit_bytes),
            .own_bytes = read_rows(root / "proc/self/status", {"RssAnon:", "RssShmem:"})};
}

}  // namespace vantrel
