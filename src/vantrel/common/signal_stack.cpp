#include "vantrel/common/signal_stack.h"

#include <sys/mman.h>

#include <csignal>
#include <cstddef>

namespace vantrel {
namespace {

class SignalStack {
public:
    SignalStack() {
        if (memory_ == MAP_FAILED) return;
        ::mprotect(memory_, guard_bytes, PROT_NONE);
        const stack_t stack{.ss_sp = memory_, .ss_flags = 0, .ss_size = size_bytes};
        ::sigaltstack(&stack, &previous_);
    }
    SignalStack(const SignalStack&) = delete;
    SignalStack& operator=(const SignalStack&) = delete;
    ~SignalStack() {
        if (memory_ != MAP_FAILED && ::sigaltstack(&previous_, nullptr) == 0) ::munmap(memory_, size_bytes);
    }

private:
    /// Enough for a message box. Pages take memory only once they are used.
    static constexpr std::size_t size_bytes = 2 << 20;
    static constexpr std::size_t guard_bytes = 64 << 10;

    void* memory_ = ::mmap(nullptr, size_bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_STACK, -1, 0);
    stack_t previous_{};
};

}  // namespace

void use_signal_stack() { thread_local const SignalStack stack; }

}  // namespace vantrel
