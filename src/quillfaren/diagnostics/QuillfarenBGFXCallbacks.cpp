#include "quillfaren/diagnostics/QuillfarenBGFXCallbacks.h"

#include <cstdio>
#include <string>
#include <string_view>

#include "vantrel/common/log.h"

namespace quillfaren {

QuillfarenBGFXCallbacks::QuillfarenBGFXCallbacks() : logger_(vantrel::log::channel("bgfx", spdlog::level::info)) {}

void QuillfarenBGFXCallbacks::fatal(const char* file, std::uint16_t line, std::uint32_t, const char* text) {
    logger_.critical("bgfx::fatal(): {}:{}  msg:{}", file, line, text);
}

void QuillfarenBGFXCallbacks::trace(const char* file, std::uint16_t line, const char* format, std::va_list arguments) {
    if (!format) return;
    const bool is_warning = std::string_view(format).find("WARN") != std::string_view::npos;
    const auto level = is_warning ? spdlog::level::warn : spdlog::level::trace;
    if (!logger_.should_log(level)) return;

    std::va_list measured;
    va_copy(measured, arguments);
    const int length = std::vsnprintf(nullptr, 0, format, measured);
    va_end(measured);
    if (length < 0) return;
    std::string message(static_cast<std::size_t>(length), '\0');
    std::vsnprintf(message.data(), message.size() + 1, format, arguments);
    if (message.size() >= 2 && message.back() == '\n') message.pop_back();
    logger_.log(level, "{} ({}) {}", file, line, message);
}

}  // namespace quillfaren
