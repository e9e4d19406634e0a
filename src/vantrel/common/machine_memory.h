#pragma once

#include <cstdint>
#include <filesystem>

namespace vantrel {

inline constexpr std::uint64_t unlimited_memory = UINT64_MAX;

/// Main memory as far as this process may use it: a container or a service can be limited to a part of the machine's.
struct MachineMemory {
    std::uint64_t total_bytes = unlimited_memory;
    /// What can be taken before the system ends processes for lack of memory. Includes free swap space.
    std::uint64_t free_bytes = unlimited_memory;
    /// The same without swap space.
    std::uint64_t free_ram_bytes = unlimited_memory;
    /// What this process has taken.
    std::uint64_t own_bytes = 0;
};

/// `root` is where /proc and /sys lie. Any thread.
MachineMemory read_machine_memory(const std::filesystem::path& root = "/");

}  // namespace vantrel
