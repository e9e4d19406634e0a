#include "quillfaren/diagnostics/fatal_report.h"

#include <SDL3/SDL_messagebox.h>
#include <spdlog/spdlog.h>

#include <cstdio>
#include <cstdlib>

#include "vantrel/common/assertion.h"
#include "vantrel/common/stack_trace.h"

namespace quillfaren {
namespace {

void report_assertion(const char* build_mode, const char* expression, const char* description, const char* file,
                      int line) {
    const auto trace = vantrel::capture_stack_trace(1);
    const auto summary = fmt::format("{} Assertion failed: {}\nDescription: {}\nLocation: {}:{}\n", build_mode,
                                     expression, description, file, line);
    spdlog::critical("{}{}", summary, to_string(trace));
    spdlog::apply_all([](const std::shared_ptr<spdlog::logger>& logger) { logger->flush(); });
    std::fflush(stdout);
    std::fflush(stderr);

    std::string text = summary;
    for (const auto& frame : trace)
        text += fmt::format("\n0x{:016x} {}+0x{:x}", frame.address, frame.file, frame.offset);
    show_fatal_message(text);
}

}  // namespace

void install_assertion_reporter() { vantrel::set_assertion_reporter(report_assertion); }

void show_fatal_message(const std::string& text) {
    if (std::getenv("QF_NO_MESSAGE_BOX")) return;
    const SDL_MessageBoxButtonData abort_button{
        .flags = SDL_MESSAGEBOX_BUTTON_RETURNKEY_DEFAULT, .buttonID = 0, .text = "Abort"};
    const SDL_MessageBoxData box{.flags = SDL_MESSAGEBOX_ERROR,
                                 .window = nullptr,
                                 .title = "Critical Quillfaren error",
                                 .message = text.c_str(),
                                 .numbuttons = 1,
                                 .buttons = &abort_button,
                                 .colorScheme = nullptr};
    SDL_ShowMessageBox(&box, nullptr);
}

}  // namespace quillfaren
