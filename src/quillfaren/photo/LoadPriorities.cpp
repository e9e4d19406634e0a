#include "quillfaren/photo/LoadPriorities.h"

#include <algorithm>

namespace quillfaren::photo {

std::int32_t LoadPriorities::current_priority() const {
    const unsigned active = active_slots.load(std::memory_order_relaxed);
    std::int32_t highest = unset_priority;
    for (std::size_t slot = 0; slot < priorities.size(); ++slot) {
        const std::int32_t penalty = (active >> slot & 1U) != 0 ? 0 : inactive_penalty;
        highest = std::max(highest, priorities[slot].load(std::memory_order_relaxed) - penalty);
    }
    return highest;
}

}  // namespace quillfaren::photo
