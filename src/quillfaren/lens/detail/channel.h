#pragma once

#include "vantrel/common/log.h"

namespace quillfaren::detail {

inline spdlog::logger& lensfun_log() {
    static auto& logger = vantrel::log::channel("qf:lensfun", spdlog::level::err);
    return logger;
}

}  // namespace quillfaren::detail
