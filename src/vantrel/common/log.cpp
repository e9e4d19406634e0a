#include "vantrel/common/log.h"

#include <spdlog/sinks/stdout_color_sinks.h>

#include <mutex>

namespace vantrel::log {

spdlog::logger& channel(const char* name, spdlog::level::level_enum default_level) {
    // Loggers live until the process ends: a thread may still hold the reference while spdlog shuts down.
    static std::mutex mutex;
    static auto& kept = *new std::vector<std::shared_ptr<spdlog::logger>>;
    std::lock_guard lock(mutex);
    auto logger = spdlog::get(name);
    if (!logger) {
        logger = spdlog::stdout_color_mt(name);
        logger->set_level(default_level);
    }
    kept.push_back(logger);
    return *logger;
}

spdlog::logger& general() {
    static auto& logger = channel("vl", spdlog::level::info);
    return logger;
}

spdlog::logger& pipeline() {
    static auto& logger = channel("vl:pipeline", spdlog::level::err);
    return logger;
}

spdlog::logger& denoise() {
    static auto& logger = channel("vl:denoise", spdlog::level::err);
    return logger;
}

spdlog::logger& halide() {
    static auto& logger = channel("vl:halide", spdlog::level::info);
    return logger;
}

spdlog::logger& ds() {
    static auto& logger = channel("vl:ds", spdlog::level::err);
    return logger;
}

spdlog::logger& jrs() {
    static auto& logger = channel("vl:jrs", spdlog::level::err);
    return logger;
}

}  // namespace vantrel::log

void vantrel::init_logging() {
    for (auto* channel : {log::general, log::pipeline, log::denoise, log::halide, log::ds, log::jrs}) channel();
}
