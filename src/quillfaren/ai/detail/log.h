#pragma once

#include "vantrel/common/log.h"

namespace quillfaren::ai {

/// The channel of the analysis. Any thread.
inline spdlog::logger& logger() {
    static auto& channel = vantrel::log::channel("qf:ai", spdlog::level::info);
    return channel;
}

}  // namespace quillfaren::ai
