#include "vantrel/common/EngineMemoryPools.h"

#include <foonathan/memory/memory_pool_collection.hpp>
#include <mutex>

namespace vantrel {
namespace {

class PoolMemory final : public std::pmr::memory_resource {
    static constexpr std::size_t largest_node_bytes = 1024;
    static constexpr std::size_t block_bytes = 131072;

    void* do_allocate(std::size_t bytes, std::size_t alignment) override {
        if (!fits(bytes, alignment)) return std::pmr::new_delete_resource()->allocate(bytes, alignment);
        std::lock_guard lock(mutex_);
        return pools_.allocate_node(bytes);
    }
    void do_deallocate(void* memory, std::size_t bytes, std::size_t alignment) override {
        if (!fits(bytes, alignment)) return std::pmr::new_delete_resource()->deallocate(memory, bytes, alignment);
        std::lock_guard lock(mutex_);
        pools_.deallocate_node(memory, bytes);
    }
    bool do_is_equal(const memory_resource& other) const noexcept override { return this == &other; }

    static bool fits(std::size_t bytes, std::size_t alignment) {
        return bytes <= largest_node_bytes && alignment <= alignof(std::max_align_t);
    }

    std::mutex mutex_;
    foonathan::memory::memory_pool_collection<foonathan::memory::node_pool, foonathan::memory::log2_buckets> pools_{
        largest_node_bytes, block_bytes};
};

}  // namespace

void* AllocatorRef::allocate(std::size_t size_bytes, std::size_t alignment) const {
    return (memory_ ? memory_.get() : std::pmr::new_delete_resource())->allocate(size_bytes, alignment);
}

void AllocatorRef::deallocate(void* block, std::size_t size_bytes, std::size_t alignment) const {
    (memory_ ? memory_.get() : std::pmr::new_delete_resource())->deallocate(block, size_bytes, alignment);
}

EngineMemoryPools::EngineMemoryPools() : memory_(std::make_shared<PoolMemory>()) {}

}  // namespace vantrel
