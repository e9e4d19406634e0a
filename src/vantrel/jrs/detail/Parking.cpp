#include "vantrel/jrs/detail/Parking.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <ctime>

namespace vantrel::jrs::detail {

static_assert(sizeof(std::atomic<std::uint32_t>) == sizeof(std::uint32_t), "The kernel reads the plain word");

bool Parking::park(std::optional<std::chrono::milliseconds> timeout) {
    using Clock = std::chrono::steady_clock;
    const auto deadline = Clock::now() + timeout.value_or(std::chrono::milliseconds(0));
    while (signalled_.exchange(0, std::memory_order_acquire) == 0) {
        timespec remaining{};
        if (timeout) {
            const auto left = std::chrono::duration_cast<std::chrono::nanoseconds>(deadline - Clock::now()).count();
            if (left <= 0) return false;
            remaining = {.tv_sec = left / 1'000'000'000, .tv_nsec = left % 1'000'000'000};
        }
        syscall(SYS_futex, &signalled_, FUTEX_WAIT_PRIVATE, 0, timeout ? &remaining : nullptr, nullptr, 0);
    }
    return true;
}

void Parking::unpark() {
    signalled_.store(1, std::memory_order_release);
    syscall(SYS_futex, &signalled_, FUTEX_WAKE_PRIVATE, 1, nullptr, nullptr, 0);
}

}  // namespace vantrel::jrs::detail
