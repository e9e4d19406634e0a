#pragma once

#include <cstddef>
#include <memory>

namespace vantrel {

/// What a value holds in main memory and on the GPU.
struct MemoryUsage {
    std::size_t host_bytes = 0;
    std::size_t device_bytes = 0;

    MemoryUsage& operator+=(const MemoryUsage& other) {
        host_bytes += other.host_bytes;
        device_bytes += other.device_bytes;
        return *this;
    }
    bool operator==(const MemoryUsage&) const = default;
};

/// A type tells its own use through a member `memory_usage()`; every other type counts with its plain size.
template <typename T>
MemoryUsage memory_usage_of(const T& value) {
    if constexpr (requires { MemoryUsage{value.memory_usage()}; }) {
        return value.memory_usage();
    } else {
        return {.host_bytes = sizeof(T)};
    }
}

template <typename T, typename Deleter>
MemoryUsage memory_usage_of(const std::unique_ptr<T, Deleter>& value) {
    MemoryUsage usage{.host_bytes = sizeof(value)};
    if (value) usage += memory_usage_of(*value);
    return usage;
}

}  // namespace vantrel
