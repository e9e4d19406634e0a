#include "vexif/trace.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "vexif/detail/trace_line.h"

namespace vexif {

std::uint8_t trace_enabled = 0;
void (*trace_callback)(const char* line) = nullptr;

namespace detail {

void trace_line(int level, const char* format, ...) {
    if (trace_enabled != 1 || trace_callback == nullptr) return;
    char line[1024];
    const int indent = std::clamp(level, 0, 16) * 4;
    std::fill_n(line, indent, ' ');
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(line + indent, sizeof line - static_cast<std::size_t>(indent), format, arguments);
    va_end(arguments);
    trace_callback(line);
}

}  // namespace detail
}  // namespace vexif
