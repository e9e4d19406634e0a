#pragma once

#include <HalideRuntime.h>

#include <cstdint>
#include <new>

namespace rawspeed {

/// Calls `task(i)` for each i below `count`, on the calling thread and on the workers that serve the image pipelines.
/// False as soon as a task gives false or runs out of memory.
template <typename Task>
bool for_each_in_parallel(int count, Task task) {
    const auto call = [](void*, int index, std::uint8_t* closure) {
        try {
            return (*reinterpret_cast<Task*>(closure))(index) ? 0 : -1;
        } catch (const std::bad_alloc&) {
            return -1;
        }
    };
    return halide_do_par_for(nullptr, call, 0, count, reinterpret_cast<std::uint8_t*>(&task)) == 0;
}

}  // namespace rawspeed
