#pragma once

#include <functional>
#include <memory>

namespace vantrel::detail {

/// `Frame` is EngineDataFrame or EngineFrame. Its `priority_callback` tells how urgent its jobs are.
template <typename Frame>
std::function<int()> priority_indicator(const std::shared_ptr<Frame>& owned_frame, int offset) {
    return [weak_frame = std::weak_ptr(owned_frame), offset] {
        // Jobs of a frame that has gone run first: most of them notice that nobody wants them and end.
        constexpr int nobody_waits = 100'000'000;
        const auto frame = weak_frame.lock();
        if (!frame) return nobody_waits;
        return (frame->priority_callback ? frame->priority_callback() : 0) + offset;
    };
}

}  // namespace vantrel::detail
