#include "vantrel/common/stack_trace.h"

#include <dlfcn.h>
#include <execinfo.h>
#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "vantrel/common/type_name.h"

namespace vantrel {

std::vector<StackFrame> capture_stack_trace(int skip) {
    std::array<void*, 64> addresses;
    const int count = ::backtrace(addresses.data(), static_cast<int>(addresses.size()));
    std::vector<StackFrame> trace;
    // The first frame is this function.
    for (int i = std::min(skip + 1, count); i < count; ++i) {
        void* address = addresses[static_cast<std::size_t>(i)];
        StackFrame frame{.address = reinterpret_cast<std::uintptr_t>(address), .function{}, .file{}};
        Dl_info info{};
        if (::dladdr(address, &info) != 0) {
            frame.file = info.dli_fname;
            frame.offset = frame.address - reinterpret_cast<std::uintptr_t>(info.dli_fbase);
            if (info.dli_sname) frame.function = demangle(info.dli_sname);
        }
        trace.push_back(std::move(frame));
    }
    return trace;
}

std::string to_string(const std::vector<StackFrame>& trace) {
    std::string text;
    for (std::size_t i = 0; i < trace.size(); ++i) {
        const auto& frame = trace[i];
        text += fmt::format("#{:<2} 0x{:016x} {} in {}+0x{:x}\n", i, frame.address,
                            frame.function.empty() ? "?" : frame.function, frame.file, frame.offset);
    }
    return text;
}

}  // namespace vantrel
