#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace vantrel {

/// One call on the way to where a stack trace was taken.
struct StackFrame {
    std::uintptr_t address = 0;
    /// Readable name of the function; empty when unknown.
    std::string function;
    /// The program or library that holds the code. `addr2line -e FILE OFFSET` gives the source line.
    std::string file;
    std::uintptr_t offset = 0;
};

/// The calls of this thread, innermost first, without the first `skip` callers. Any thread; allocates memory.
std::vector<StackFrame> capture_stack_trace(int skip = 0);

/// One line for each frame.
std::string to_string(const std::vector<StackFrame>& trace);

}  // namespace vantrel
