#include "quillfaren/diagnostics/fatal_report.h"

#include <gtest/gtest.h>
#include <spdlog/sinks/stdout_sinks.h>
#include <spdlog/spdlog.h>

#include <csignal>

#include "vantrel/common/assertion.h"

namespace quillfaren {
namespace {

TEST(FatalReportDeathTest, broken_invariants_are_in_the_log_before_the_program_ends) {
    const auto break_one = [] {
        ::setenv("QF_NO_MESSAGE_BOX", "1", 1);
        spdlog::set_default_logger(spdlog::stderr_logger_mt("fatal_report_test"));
        spdlog::set_pattern("%v");
        install_assertion_reporter();
        VANTREL_ASSERT(1 > 2, "Numbers are broken.");
    };
    EXPECT_EXIT(
        break_one(), testing::KilledBySignal(SIGABRT),
        "Assertion failed: \\(1 > 2\\)\nDescription: Numbers are broken\\.\nLocation: .*fatal_report_test.cpp:.*\n"
        "#0  0x[0-9a-f]+ [^\n]* at [^\n]*fatal_report_test.cpp:[1-9]");
}

}  // namespace
}  // namespace quillfaren
