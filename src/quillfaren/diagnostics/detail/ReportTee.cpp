#include "quillfaren/diagnostics/detail/ReportTee.h"

#include <poll.h>
#include <unistd.h>

#include <cerrno>

namespace quillfaren::crash {
namespace {

void write_all(int descriptor, std::string_view text) {
    while (!text.empty()) {
        const auto count = ::write(descriptor, text.data(), text.size());
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) return;
        text.remove_prefix(static_cast<std::size_t>(count));
    }
}

}  // namespace

void ReportTee::write(std::string_view text) {
    write_all(file_, text);
    // A stopped terminal or a full pipe must not hold up the file.
    constexpr int patience_ms = 1000;
    pollfd output{.fd = STDOUT_FILENO, .events = POLLOUT, .revents = 0};
    output_is_read_ = output_is_read_ && ::poll(&output, 1, patience_ms) != 0;
    if (output_is_read_) write_all(STDOUT_FILENO, text);
}

}  // namespace quillfaren::crash
