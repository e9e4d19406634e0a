#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <array>
#include <cerrno>
#include <cstdint>
#include <cstring>
#include <string_view>

#include "quillfaren/desktop/detail/dwt_backends.h"
#include "vantrel/common/FileDescriptor.h"

namespace quillfaren::dwt {
namespace {

using Clock = std::chrono::steady_clock;

/// One request to a compositor and its answer. A request that could not be sent has an empty answer.
class Exchange {
public:
    Exchange(const std::string& socket_path, std::string_view request, std::chrono::milliseconds timeout)
        : deadline_(Clock::now() + timeout) {
        sockaddr_un address{.sun_family = AF_UNIX, .sun_path{}};
        // A shortened path would be that of another socket.
        if (socket_path.empty() || socket_path.size() >= sizeof address.sun_path) return;
        socket_path.copy(address.sun_path, socket_path.size());
        sent_ = ::connect(socket_.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 &&
                ::send(socket_.get(), request.data(), request.size(), MSG_NOSIGNAL) == std::ssize(request);
    }

    /// Fills the buffer, unless the compositor closes the connection or the time is up before. Returns what came.
    std::string_view receive(char* buffer, std::size_t size) {
        std::size_t length = 0;
        while (sent_ && length < size) {
            const auto count = ::recv(socket_.get(), buffer + length, size - length, 0);
            if (count > 0) {
                length += static_cast<std::size_t>(count);
            } else if (count == 0 || errno != EAGAIN || !wait_for_data()) {
                break;
            }
        }
        return {buffer, length};
    }

private:
    bool wait_for_data() const {
        const auto left_ms = std::chrono::ceil<std::chrono::milliseconds>(deadline_ - Clock::now()).count();
        pollfd readable{.fd = socket_.get(), .events = POLLIN, .revents = 0};
        return left_ms > 0 && ::poll(&readable, 1, static_cast<int>(left_ms)) != 0;
    }

    vantrel::FileDescriptor socket_{::socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0)};
    Clock::time_point deadline_;
    bool sent_ = false;
};

bool contains(std::string_view text, std::string_view part) { return text.find(part) != std::string_view::npos; }

/// `write_state` uses no heap, so it also works after a crash that has damaged the heap. It waits for the answer,
/// because a compositor may drop the request of a client that has already gone.
class SocketBackend : public Backend {
public:
    SocketBackend(std::string socket_path, std::chrono::milliseconds timeout)
        : socket_path_(std::move(socket_path)), timeout_(timeout) {}

    std::string find_enabled() override { return is_on() ? "all" : ""; }

protected:
    Exchange send(std::string_view request) const { return {socket_path_, request, timeout_}; }

private:
    virtual bool is_on() const = 0;

    std::string socket_path_;
    std::chrono::milliseconds timeout_;
};

class Hyprland final : public SocketBackend {
public:
    using SocketBackend::SocketBackend;

private:
    bool is_on() const override {
        char buffer[512];
        return contains(send("getoption input:touchpad:disable_while_typing").receive(buffer, sizeof buffer), "int: 1");
    }
    bool write_state(const std::string& /*touchpads*/, bool on) override {
        char ok[2];
        return !send(on ? "keyword input:touchpad:disable_while_typing true"
                        : "keyword input:touchpad:disable_while_typing false")
                    .receive(ok, sizeof ok)
                    .empty();
    }
};

/// A message of the i3 protocol is "i3-ipc", the size of its payload, its type, and the payload.
class Sway final : public SocketBackend {
public:
    using SocketBackend::SocketBackend;

private:
    enum Type : std::uint32_t { run_command = 0, get_inputs = 100 };
    static constexpr std::string_view magic = "i3-ipc";
    static constexpr std::size_t size_offset = 6;
    static constexpr std::size_t type_offset = 10;
    static constexpr std::size_t header_size = 14;
    /// Each input device takes up to a kilobyte, and a laptop in a dock has dozens.
    static constexpr std::uint32_t max_answer_bytes = 1 << 20;

    Exchange send_message(Type type, std::string_view payload) const {
        std::array<char, 64> message{};
        const auto size = static_cast<std::uint32_t>(payload.copy(&message[header_size], message.size() - header_size));
        magic.copy(message.data(), magic.size());
        std::memcpy(&message[size_offset], &size, sizeof size);
        std::memcpy(&message[type_offset], &type, sizeof type);
        return send({message.data(), header_size + size});
    }

    bool is_on() const override {
        auto exchange = send_message(get_inputs, "");
        char header[header_size];
        if (exchange.receive(header, header_size).size() != header_size) return false;
        std::uint32_t size = 0;
        std::memcpy(&size, header + size_offset, sizeof size);
        if (size > max_answer_bytes) return false;
        std::string buffer(size, '\0');
        const auto inputs = exchange.receive(buffer.data(), size);
        return contains(inputs, R"("dwt": "enabled")") || contains(inputs, R"("dwt":"enabled")");
    }
    bool write_state(const std::string& /*touchpads*/, bool on) override {
        char header[header_size];
        return !send_message(run_command, on ? "input type:touchpad dwt on" : "input type:touchpad dwt off")
                    .receive(header, header_size)
                    .empty();
    }
};

}  // namespace

std::unique_ptr<Backend> open_hyprland(std::string socket_path, std::chrono::milliseconds timeout) {
    return std::make_unique<Hyprland>(std::move(socket_path), timeout);
}

std::unique_ptr<Backend> open_sway(std::string socket_path, std::chrono::milliseconds timeout) {
    return std::make_unique<Sway>(std::move(socket_path), timeout);
}

}  // namespace quillfaren::dwt
