#include "quillfaren/diagnostics/QuillfarenBGFXCallbacks.h"

#include <gtest/gtest.h>
#include <spdlog/sinks/ostream_sink.h>

#include <sstream>

namespace quillfaren {
namespace {

void send(gfx::Callbacks &callbacks, const char *format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    callbacks.trace("file.cpp", 12, format, arguments);
    va_end(arguments);
}

TEST(QuillfarenBGFXCallbacks, level_comes_from_the_format) {
    std::ostringstream written;
    const auto logger =
        std::make_shared<spdlog::logger>("bgfx", std::make_shared<spdlog::sinks::ostream_sink_st>(written));
    logger->set_pattern("%l %v");
    spdlog::drop("bgfx");
    spdlog::register_logger(logger);
    QuillfarenBGFXCallbacks callbacks;

    const std::string long_text(9000, 'x');
    send(callbacks, "an everyday %s", "message");
    send(callbacks, "WARN %d left\n", 3);
    send(callbacks, "WARN %s", long_text.c_str());
    callbacks.fatal("file.cpp", 5, 1, "lost");
    EXPECT_EQ(written.str(), "warning file.cpp (12) WARN 3 left\nwarning file.cpp (12) WARN " + long_text +
                                 "\ncritical bgfx::fatal(): file.cpp:5  msg:lost\n");
}

}  // namespace
}  // namespace quillfaren
