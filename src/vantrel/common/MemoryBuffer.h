#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <new>
#include <span>
#include <type_traits>
#include <utility>

#include "vantrel/common/MemoryUsage.h"
#include "vantrel/common/assertion.h"
#include "vantrel/common/large_memory.h"

namespace vantrel {

/// A plain block of host memory with up to five extents, outermost first. Movable only.
template <typename T>
class MemoryBuffer {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    using Shape = std::array<std::int32_t, 5>;

    MemoryBuffer() = default;

    /// Uninitialised memory. Extents that are not needed stay 1. Throws std::bad_alloc.
    explicit MemoryBuffer(const Shape& shape) : shape_(shape) {
        std::uint64_t bytes = sizeof(T);
        for (const std::int32_t extent : shape) {
            VANTREL_ASSERT(extent >= 0, "Buffer extents are not negative");
            if (__builtin_mul_overflow(bytes, static_cast<std::uint64_t>(extent), &bytes)) throw std::bad_alloc();
        }
        data_ = static_cast<T*>(lma_aligned_alloc(128, bytes > 0 ? bytes : 1));
        if (!data_) throw std::bad_alloc();
        size_bytes_ = bytes;
    }

    MemoryBuffer(MemoryBuffer&& other) noexcept
        : size_bytes_(std::exchange(other.size_bytes_, 0)),
          shape_(std::exchange(other.shape_, Shape{})),
          data_(std::exchange(other.data_, nullptr)) {}
    MemoryBuffer& operator=(MemoryBuffer&& other) noexcept {
        MemoryBuffer taken(std::move(other));
        std::swap(size_bytes_, taken.size_bytes_);
        std::swap(shape_, taken.shape_);
        std::swap(data_, taken.data_);
        return *this;
    }
    ~MemoryBuffer() { lma_aligned_free(data_); }

    std::uint64_t size_bytes() const { return size_bytes_; }
    const Shape& shape() const { return shape_; }
    T* data() { return data_; }
    const T* data() const { return data_; }
    std::span<T> elements() { return {data_, size_bytes_ / sizeof(T)}; }
    std::span<const T> elements() const { return {data_, size_bytes_ / sizeof(T)}; }

    MemoryUsage memory_usage() const { return {.host_bytes = sizeof(*this) + size_bytes_}; }

private:
    std::uint64_t size_bytes_ = 0;
    Shape shape_{};
    T* data_ = nullptr;
};

}  // namespace vantrel
