#pragma once

namespace vexif::detail {

/// Hands a line to the trace callback if tracing is on; `format` as for printf.
[[gnu::format(printf, 2, 3)]] void trace_line(int level, const char* format, ...);

}  // namespace vexif::detail
