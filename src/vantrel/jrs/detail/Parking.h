#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <optional>

namespace vantrel::jrs::detail {

/// Where one thread sleeps until another one wakes it. A wake-up that comes before the sleep is not lost.
class Parking {
public:
    /// False when the time was up first.
    bool park(std::optional<std::chrono::milliseconds> timeout = {});
    void unpark();

private:
    std::atomic<std::uint32_t> signalled_ = 0;
};

}  // namespace vantrel::jrs::detail
