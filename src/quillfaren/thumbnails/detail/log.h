#pragma once

#include "vantrel/common/log.h"

namespace quillfaren::log {

/// The channel of the thumbnail database. Any thread.
inline spdlog::logger& thumbdb() {
    static auto& logger = vantrel::log::channel("qf:thumbdb", spdlog::level::info);
    return logger;
}

}  // namespace quillfaren::log
