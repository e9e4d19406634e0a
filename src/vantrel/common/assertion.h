#pragma once

/// Reports a broken invariant. `set_assertion_reporter` installs the program's own; without one the text goes to
/// standard error. The check that failed aborts as soon as the reporter returns.
using AssertionReporter = void (*)(const char* build_mode, const char* expression, const char* description,
                                   const char* file, int line);

namespace vantrel {

void set_assertion_reporter(AssertionReporter reporter);

[[noreturn]] void assertion_failed(const char* expression, const char* description, const char* file, int line);

}  // namespace vantrel

/// Checks a promise between parts of the program, in every build. Bad files, full disks and missing devices are errors,
/// not assertions.
#define VANTREL_ASSERT(condition, description) \
    (static_cast<bool>(condition) ? void(0)    \
                                  : ::vantrel::assertion_failed("(" #condition ")", description, __FILE__, __LINE__))
