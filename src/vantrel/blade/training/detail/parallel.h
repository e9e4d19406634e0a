#pragma once

#include <atomic>
#include <future>
#include <vector>

namespace vantrel::BLADE {

/// Calls `work` with each number below `count`, in no order, and passes an exception on.
template <typename Work>
void for_each_in_parallel(int threads, std::size_t count, const Work& work) {
    std::atomic<std::size_t> next = 0;
    std::vector<std::future<void>> workers;
    for (int i = 0; i < threads; i++) {
        workers.push_back(std::async(std::launch::async, [&] {
            for (std::size_t number = next++; number < count; number = next++) work(number);
        }));
    }
    for (auto& worker : workers) worker.get();
}

}  // namespace vantrel::BLADE
