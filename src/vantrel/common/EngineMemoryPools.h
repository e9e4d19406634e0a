#pragma once

#include <cstddef>
#include <memory>
#include <memory_resource>
#include <utility>

namespace vantrel {

/// A shared reference to an allocator whose type does not matter: the heap, or the engine's pools. It keeps its
/// allocator alive, so that memory can go back after the owner of the pools has gone. Any thread.
class AllocatorRef {
public:
    /// The heap.
    AllocatorRef() = default;
    explicit AllocatorRef(std::shared_ptr<std::pmr::memory_resource> memory) : memory_(std::move(memory)) {}

    void* allocate(std::size_t size_bytes, std::size_t alignment) const;
    void deallocate(void* block, std::size_t size_bytes, std::size_t alignment) const;

private:
    std::shared_ptr<std::pmr::memory_resource> memory_;
};

/// Pools for the many small records that come and go with photos. Larger requests go to the heap. Any thread.
class EngineMemoryPools {
public:
    EngineMemoryPools();

    AllocatorRef allocator() const { return AllocatorRef(memory_); }

private:
    std::shared_ptr<std::pmr::memory_resource> memory_;
};

/// Frees an object made by `make_pooled`, also through a pointer to its base class.
class PooledDeleter {
public:
    PooledDeleter() = default;
    PooledDeleter(AllocatorRef allocator, void* block, std::size_t size_bytes, std::size_t alignment,
                  void (*destroy)(void*))
        : allocator_(std::move(allocator)),
          block_(block),
          size_bytes_(size_bytes),
          alignment_(alignment),
          destroy_(destroy) {}

    void operator()(void*) const {
        destroy_(block_);
        allocator_.deallocate(block_, size_bytes_, alignment_);
    }

private:
    AllocatorRef allocator_;
    void* block_ = nullptr;
    std::size_t size_bytes_ = 0;
    std::size_t alignment_ = 0;
    void (*destroy_)(void*) = nullptr;
};

template <typename T>
using PooledPtr = std::unique_ptr<T, PooledDeleter>;

template <typename T, typename... Arguments>
PooledPtr<T> make_pooled(const AllocatorRef& allocator, Arguments&&... arguments) {
    void* block = allocator.allocate(sizeof(T), alignof(T));
    try {
        T* object = new (block) T(std::forward<Arguments>(arguments)...);
        return PooledPtr<T>(object, PooledDeleter(allocator, block, sizeof(T), alignof(T),
                                                  [](void* made) { static_cast<T*>(made)->~T(); }));
    } catch (...) {
        allocator.deallocate(block, sizeof(T), alignof(T));
        throw;
    }
}

}  // namespace vantrel
