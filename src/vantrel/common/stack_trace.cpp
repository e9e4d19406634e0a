#include "vantrel/common/stack_trace.h"

#include <backtrace.h>
#include <dlfcn.h>
#include <fmt/format.h>

#include <algorithm>

#include "vantrel/common/type_name.h"

namespace vantrel {
namespace {

/// Most libraries come without line tables.
void ignore_error(void*, const char*, int) {}

backtrace_state* debug_information() {
    static backtrace_state* const state = backtrace_create_state(nullptr, /*threaded=*/1, ignore_error, nullptr);
    return state;
}

int add_frame(void* data, std::uintptr_t, const char* file, int line, const char* symbol) {
    auto& resolved = *static_cast<ResolvedAddress*>(data);
    // When there are too many frames, the last place goes to the outermost.
    resolved.count = std::min(resolved.count + 1, resolved.frames.size());
    resolved.frames[resolved.count - 1] = {.symbol = symbol ? symbol : "", .file = file ? file : "", .line = line};
    return 0;
}

void set_symbol(void* frame, std::uintptr_t, const char* symbol, std::uintptr_t, std::uintptr_t) {
    if (symbol) static_cast<StackFrame*>(frame)->symbol = symbol;
}

}  // namespace

[[gnu::noinline]] void RawTrace::capture(int skip) {
    const auto add = [](void* data, std::uintptr_t address) -> int {
        auto& trace = *static_cast<RawTrace*>(data);
        // The outermost frame returns to address 0.
        if (address + 1 == 0) return true;
        trace.addresses_[trace.count_++] = address;
        return trace.count_ == trace.addresses_.size();
    };
    count_ = 0;
    // Keeping the result prevents a tail call. So this function has a frame of its own, which `skip + 1` leaves out.
    [[maybe_unused]] const volatile int stopped =
        backtrace_simple(debug_information(), skip + 1, add, ignore_error, this);
}

ResolvedAddress resolve_address(std::uintptr_t address) {
    ResolvedAddress resolved;
    backtrace_pcinfo(debug_information(), address, add_frame, ignore_error, &resolved);
    resolved.count = std::max<std::size_t>(resolved.count, 1);
    // The symbol table also knows functions without line tables, and the full names of local ones.
    backtrace_syminfo(debug_information(), address, set_symbol, ignore_error, &resolved.frames[resolved.count - 1]);

    Dl_info object{};
    ::dladdr(reinterpret_cast<void*>(address), &object);
    for (StackFrame& frame : resolved.frames) {
        frame.address = address;
        if (object.dli_fname) frame.object = object.dli_fname;
    }
    return resolved;
}

[[gnu::noinline]] std::vector<StackFrame> capture_stack_trace(int skip) {
    RawTrace raw;
    raw.capture(skip + 1);
    std::vector<StackFrame> trace;
    for (const auto address : raw.addresses()) {
        const auto resolved = resolve_address(address);
        trace.insert(trace.end(), resolved.begin(), resolved.end());
    }
    return trace;
}

std::string to_string(const std::vector<StackFrame>& trace) {
    std::string text;
    for (std::size_t i = 0; i < trace.size(); ++i) {
        const auto& frame = trace[i];
        text += fmt::format("#{:<2} 0x{:016x} {}", i, frame.address, *frame.symbol ? demangle(frame.symbol) : "?");
        text +=
            *frame.file ? fmt::format(" at {}:{}\n", frame.file, frame.line) : fmt::format(" in {}\n", frame.object);
    }
    return text;
}

}  // namespace vantrel
