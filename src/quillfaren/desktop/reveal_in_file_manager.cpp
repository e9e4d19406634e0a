#include "quillfaren/desktop/reveal_in_file_manager.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include "quillfaren/desktop/run_program.h"

namespace quillfaren {

std::string file_uri(const std::filesystem::path& file) {
    constexpr std::string_view plain = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-._~/";
    std::string uri = "file://";
    for (const char byte : file.native()) {
        if (plain.find(byte) != std::string_view::npos) {
            uri += byte;
        } else {
            uri += fmt::format("%{:02X}", static_cast<unsigned char>(byte));
        }
    }
    return uri;
}

void reveal_in_file_manager(const std::filesystem::path& file) {
    std::error_code missing;
    if (!std::filesystem::exists(file, missing)) {
        spdlog::error("Path does not exist: {}", file.string());
        return;
    }
    const auto path = std::filesystem::absolute(file, missing);
    // `dbus-send` and `xdg-open` may not end until the user closes the file manager.
    constexpr const char* script =
        "dbus-send --session --print-reply --dest=org.freedesktop.FileManager1 --type=method_call"
        " /org/freedesktop/FileManager1 org.freedesktop.FileManager1.ShowItems \"array:string:$1\" string:"
        " || exec xdg-open \"$2\"";
    start_program({"sh", "-c", script, "sh", file_uri(path), path.parent_path().string()});
}

}  // namespace quillfaren
