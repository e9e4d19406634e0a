#pragma once

#include <cstdint>

namespace vexif {

/// 1: the reader tells `trace_callback` what it finds. Set both before the first file is read.
extern std::uint8_t trace_enabled;

/// Receives one line at a time, at most 1023 characters and a NUL, indented by four blanks for each level. Called on
/// the thread that reads. May be null.
extern void (*trace_callback)(const char* line);

}  // namespace vexif
