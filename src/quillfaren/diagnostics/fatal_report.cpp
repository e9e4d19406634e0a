#include "quillfaren/diagnostics/fatal_report.h"

#include <SDL3/SDL_messagebox.h>
#include <spdlog/spdlog.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <span>

#include "quillfaren/diagnostics/logging.h"
#include "vantrel/common/assertion.h"
#include "vantrel/common/log_text.h"
#include "vantrel/common/stack_trace.h"

namespace quillfaren {
namespace {

/// More would push the button off a small screen; the log has them all.
constexpr std::size_t max_frames_in_message = 20;

std::atomic<void (*)()> fatal_cleanup = nullptr;

void report_assertion(const char* build_mode, const char* expression, const char* description, const char* file,
                      int line) {
    // The trace begins at the failed check, without this function and the one that calls reporters.
    const auto trace = vantrel::capture_stack_trace(2);
    const auto summary = fmt::format("{} Assertion failed: {}\nDescription: {}\nLocation: {}:{}\n", build_mode,
                                     expression, description, file, line);
    if (spdlog::default_logger_raw()) {
        vantrel::log::lines(*spdlog::default_logger_raw(), spdlog::level::critical, summary + to_string(trace));
    } else {
        std::fputs((summary + to_string(trace)).c_str(), stderr);
    }
    flush_logs();
    std::fflush(stdout);
    std::fflush(stderr);
    run_fatal_cleanup();

    std::string text = summary;
    for (const auto& frame : std::span(trace).first(std::min(trace.size(), max_frames_in_message))) {
        text += fmt::format("\n0x{:016x} {}:{}", frame.address, *frame.file ? frame.file : frame.object, frame.line);
    }
    show_fatal_message(text);
    // The abort that follows is no crash to be reported once more.
    std::signal(SIGABRT, SIG_DFL);
}

}  // namespace

void install_assertion_reporter() { vantrel::set_assertion_reporter(report_assertion); }

void set_fatal_cleanup(void (*cleanup)()) { fatal_cleanup = cleanup; }

void run_fatal_cleanup() {
    if (const auto cleanup = fatal_cleanup.load()) cleanup();
}

void show_fatal_message(const std::string& text, const char* title) {
    if (std::getenv("QF_NO_MESSAGE_BOX")) return;
    const SDL_MessageBoxButtonData abort_button{
        .flags = SDL_MESSAGEBOX_BUTTON_RETURNKEY_DEFAULT, .buttonID = 0, .text = "Abort"};
    const SDL_MessageBoxData box{.flags = SDL_MESSAGEBOX_ERROR,
                                 .window = nullptr,
                                 .title = title,
                                 .message = text.c_str(),
                                 .numbuttons = 1,
                                 .buttons = &abort_button,
                                 .colorScheme = nullptr};
    SDL_ShowMessageBox(&box, nullptr);
}

}  // namespace quillfaren
