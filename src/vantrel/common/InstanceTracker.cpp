#include "vantrel/common/InstanceTracker.h"

#include "vantrel/common/type_name.h"

namespace vantrel {
namespace {

std::atomic<detail::InstanceCounter*> first_counter = nullptr;

}  // namespace

detail::InstanceCounter::InstanceCounter(const std::type_info& counted_type) : type(counted_type) {
    next = first_counter.load(std::memory_order_relaxed);
    while (!first_counter.compare_exchange_weak(next, this, std::memory_order_release)) {
    }
}

std::vector<LiveInstances> live_instances() {
    std::vector<LiveInstances> found;
    for (const auto* counter = first_counter.load(std::memory_order_acquire); counter; counter = counter->next) {
        found.push_back({pretty_type_name(counter->type), counter->live.load(std::memory_order_relaxed)});
    }
    return found;
}

}  // namespace vantrel
