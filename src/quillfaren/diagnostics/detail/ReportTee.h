#pragma once

#include <fmt/format.h>

#include <string_view>
#include <utility>

namespace quillfaren::crash {

/// Writes each line at once to the report file and to standard output. Serves in a signal handler: it takes no lock,
/// and uses the heap only for a line of many thousand characters.
class ReportTee {
public:
    /// Borrows the descriptor, which is negative when there is no file.
    explicit ReportTee(int file) : file_(file) {}

    template <typename... Arguments>
    void print(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
        fmt::basic_memory_buffer<char, 16384> line;
        fmt::format_to(fmt::appender(line), format, std::forward<Arguments>(arguments)...);
        line.push_back('\n');
        write({line.data(), line.size()});
    }
    void newline() { write("\n"); }

private:
    void write(std::string_view text);

    int file_;
    bool output_is_read_ = true;
};

}  // namespace quillfaren::crash
