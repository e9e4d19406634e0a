#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <typeinfo>
#include <vector>

namespace vantrel {

namespace detail {

/// Registers itself for `live_instances()` when constructed; lives until the process ends.
struct InstanceCounter {
    explicit InstanceCounter(const std::type_info& counted_type);

    const std::type_info& type;
    std::atomic<std::int32_t> live = 0;
    InstanceCounter* next = nullptr;
};

}  // namespace detail

/// Base class that counts the living objects of T, copies included. Any thread.
template <typename T>
class InstanceTracker {
public:
    static std::int32_t live_count() { return counter().live.load(std::memory_order_relaxed); }

protected:
    InstanceTracker() { counter().live.fetch_add(1, std::memory_order_relaxed); }
    InstanceTracker(const InstanceTracker&) : InstanceTracker() {}
    InstanceTracker& operator=(const InstanceTracker&) = default;
    ~InstanceTracker() { counter().live.fetch_sub(1, std::memory_order_relaxed); }

private:
    static detail::InstanceCounter& counter() {
        static auto& counter = *new detail::InstanceCounter(typeid(T));
        return counter;
    }
};

struct LiveInstances {
    std::string type_name;
    std::int32_t count;
};

/// One entry for each counted type that has been used so far.
std::vector<LiveInstances> live_instances();

}  // namespace vantrel
