#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

/// Stack traces for failed assertions and for crashes. Any thread. RawTrace and `resolve_address` don't use the heap,
/// which a crash may have left damaged or locked.
namespace vantrel {

/// The calls of a thread, innermost first. Each address lies within the instruction that calls or was interrupted.
class RawTrace {
public:
    /// Leaves out the first `skip` callers. If a damaged stack makes this crash, the calls found until then are kept.
    void capture(int skip = 0);
    std::span<const std::uintptr_t> addresses() const { return {addresses_.data(), count_}; }

private:
    std::array<std::uintptr_t, 128> addresses_{};
    std::size_t count_ = 0;
};

/// One call of a stack trace. What is unknown is an empty text or 0.
struct StackFrame {
    std::uintptr_t address = 0;
    /// The function's name for the linker: see `demangle`.
    const char* symbol = "";
    const char* file = "";
    int line = 0;
    /// The program or library that holds the code.
    const char* object = "";
};

/// The functions at one address, innermost first: several where the compiler has inlined calls, and never none.
struct ResolvedAddress {
    std::array<StackFrame, 16> frames;
    std::size_t count = 0;

    auto begin() const { return frames.begin(); }
    auto end() const { return frames.begin() + count; }
};

/// The first call reads the line tables of the program and its libraries.
ResolvedAddress resolve_address(std::uintptr_t address);

/// The calls of this thread, innermost first, without the first `skip` callers.
std::vector<StackFrame> capture_stack_trace(int skip = 0);

/// One line for each frame.
std::string to_string(const std::vector<StackFrame>& trace);

}  // namespace vantrel
