#pragma once

#include <filesystem>
#include <string>

namespace quillfaren {

/// Has the desktop's file manager show the file in its folder, and doesn't wait for it. Asks the disk for the file:
/// not for the main thread.
void reveal_in_file_manager(const std::filesystem::path& file);

/// The "file://" address of an absolute path, safe in lists that are separated by commas too.
std::string file_uri(const std::filesystem::path& file);

}  // namespace quillfaren
