#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>

namespace vantrel {

/// Shares the machine's memory out among the photos that are open in full size.
///
/// Whoever opens one reserves its bytes and keeps them reserved until they are free again. What counts is reserved and
/// not yet taken as well, so that two photos that open at once don't both count on the same free gigabyte. Any thread.
class MemoryBudget {
public:
    /// `read_room` tells how many bytes all photos together may take now. It changes with what other programs take.
    explicit MemoryBudget(std::function<std::uint64_t()> read_room) : read_room_(std::move(read_room)) {}

    struct Total {
        std::atomic<std::uint64_t> size_bytes = 0;
        std::atomic<int> count = 0;
    };

    /// May outlive the budget.
    class Reservation {
    public:
        Reservation(std::shared_ptr<Total> total, std::uint64_t size_bytes) : total_(std::move(total)) {
            ++total_->count;
            grow_to(size_bytes);
        }
        Reservation(const Reservation&) = delete;
        Reservation& operator=(const Reservation&) = delete;
        ~Reservation() {
            total_->size_bytes -= size_bytes_;
            --total_->count;
        }

        std::uint64_t size_bytes() const { return size_bytes_; }
        /// Never gets smaller. One thread at a time.
        void grow_to(std::uint64_t size_bytes) {
            if (size_bytes <= size_bytes_) return;
            total_->size_bytes += size_bytes - size_bytes_;
            size_bytes_ = size_bytes;
        }

    private:
        const std::shared_ptr<Total> total_;
        std::uint64_t size_bytes_ = 0;
    };
    /// Also when it doesn't fit: then others must let go of theirs.
    std::shared_ptr<Reservation> reserve(std::uint64_t size_bytes) {
        return std::make_shared<Reservation>(total_, size_bytes);
    }
    /// Whether so much more fits beside all that is reserved. 0 asks whether that itself does.
    bool fits(std::uint64_t size_bytes) const { return total_->size_bytes + size_bytes <= read_room_(); }
    /// All that is reserved. May outlive the budget.
    std::shared_ptr<const Total> total() const { return total_; }

private:
    const std::function<std::uint64_t()> read_room_;
    const std::shared_ptr<Total> total_ = std::make_shared<Total>();
};

}  // namespace vantrel
