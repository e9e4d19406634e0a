#pragma once

#include <spdlog/spdlog.h>

#include "gfx/renderer.h"

namespace quillfaren {

/// Writes the renderer's messages to the log channel "bgfx".
class QuillfarenBGFXCallbacks : public gfx::Callbacks {
public:
    QuillfarenBGFXCallbacks();

    /// Only logs: the program goes on.
    void fatal(const char* file, std::uint16_t line, std::uint32_t code, const char* text) override;
    /// A format with "WARN" in it makes a warning. Costs nothing below the channel's level.
    void trace(const char* file, std::uint16_t line, const char* format, std::va_list arguments) override;

private:
    spdlog::logger& logger_;
};

}  // namespace quillfaren
