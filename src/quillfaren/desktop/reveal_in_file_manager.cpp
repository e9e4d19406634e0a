#include "quillfaren/desktop/reveal_in_file_manager.h"

#include <SDL3/SDL_process.h>
#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <vector>

namespace quillfaren {
namespace {

/// Without a shell. Returns whether the program ended well.
bool run_program(const std::vector<std::string>& arguments) {
    std::vector<const char*> pointers;
    for (const std::string& argument : arguments) pointers.push_back(argument.c_str());
    pointers.push_back(nullptr);
    SDL_Process* const process = SDL_CreateProcess(pointers.data(), false);
    if (process == nullptr) return false;
    int exit_code = -1;
    SDL_WaitProcess(process, true, &exit_code);
    SDL_DestroyProcess(process);
    return exit_code == 0;
}

}  // namespace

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
    const bool shown =
        run_program({"dbus-send", "--session", "--print-reply", "--dest=org.freedesktop.FileManager1",
                     "--type=method_call", "/org/freedesktop/FileManager1", "org.freedesktop.FileManager1.ShowItems",
                     "array:string:" + file_uri(path), "string:"});
    if (!shown) run_program({"xdg-open", path.parent_path().string()});
}

}  // namespace quillfaren
