#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <stop_token>
#include <thread>
#include <vector>

namespace quillfaren::photo {

/// Threads for work that waits for the user's drives and hardly needs a processor. Each drive has its own: one that is
/// slow, or never answers, holds up no other, and the workers' pictures hold up none. Any thread.
///
/// When it is destroyed, it drops what has not begun, and waits for the rest.
class DriveThreads {
public:
    /// `drive` is the system's number of the device, see PhotoFile::drive.
    void run(std::uint64_t drive, std::function<void()> work);

private:
    struct Drive {
        std::deque<std::function<void()>> waiting;
        std::vector<std::jthread> threads;
    };
    void work_for(Drive& drive, const std::stop_token& end);

    std::mutex mutex_;
    std::condition_variable_any has_work_;
    /// They stay where they are.
    std::map<std::uint64_t, Drive> drives_;
};

}  // namespace quillfaren::photo
