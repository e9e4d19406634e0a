#include "vantrel/common/assertion.h"

#include <atomic>
#include <cstdio>
#include <cstdlib>

namespace vantrel {
namespace {

#ifdef NDEBUG
constexpr const char* build_mode = "Release";
#else
constexpr const char* build_mode = "Debug";
#endif

void report_to_standard_error(const char* mode, const char* expression, const char* description, const char* file,
                              int line) {
    std::fprintf(stderr, "%s Assertion failed: %s\nDescription: %s\nLocation: %s:%d\n", mode, expression, description,
                 file, line);
}

std::atomic<AssertionReporter> installed_reporter = report_to_standard_error;

}  // namespace

void set_assertion_reporter(AssertionReporter reporter) {
    installed_reporter = reporter ? reporter : report_to_standard_error;
}

void assertion_failed(const char* expression, const char* description, const char* file, int line) {
    installed_reporter.load()(build_mode, expression, description, file, line);
    std::abort();
}

}  // namespace vantrel
