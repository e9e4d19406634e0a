#pragma once

namespace vantrel {

/// Gives the calling thread a second stack for signal handlers, so that a crash can be reported even when the thread
/// has used up its own.
void use_signal_stack();

}  // namespace vantrel
