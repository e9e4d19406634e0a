#include "vantrel/datasource/photo_memory.h"

#include "vantrel/common/machine_memory.h"
#include "vantrel/datasource/ColorInfo.h"

namespace vantrel::ds {
namespace {

/// Decoded samples, the image in 16 bits, and its smaller levels.
std::uint64_t needed_bytes(int width, int height) {
    constexpr std::uint64_t bytes_per_pixel = 10;
    return bytes_per_pixel * static_cast<std::uint64_t>(width) * static_cast<std::uint64_t>(height);
}

bool is_large(std::uint64_t photo_bytes, const MachineMemory& memory) { return photo_bytes > memory.total_bytes / 8; }

}  // namespace

Result<void> check_memory(int width, int height) {
    const std::uint64_t needed = needed_bytes(width, height);
    const MachineMemory memory = read_machine_memory();
    // Common photos are left to the system, which can make room for them.
    if (!is_large(needed, memory) || needed <= memory.free_bytes) return {};
    constexpr double gigabyte = 1e9;
    return Error{.context = "data_source",
                 .message = "The photo is too large for this computer's memory.",
                 .reason = fmt::format("{} × {} pixels take {:.1f} GB, and {:.1f} GB are free.", width, height,
                                       static_cast<double>(needed) / gigabyte,
                                       static_cast<double>(memory.free_bytes) / gigabyte)};
}

bool takes_much_memory(int width, int height) {
    static const MachineMemory memory = read_machine_memory();
    return is_large(needed_bytes(width, height), memory);
}

bool takes_much_memory(const ColorInfo* photo) { return photo && takes_much_memory(photo->width, photo->height); }

}  // namespace vantrel::ds
