#pragma once

#include <filesystem>

/// Which files of a folder are photos.
namespace quillfaren::photo {

/// Does the name end like that of a raw file? In upper or lower case.
bool has_raw_extension(const std::filesystem::path& path);

/// Is it a file of at least 16 KiB with the extension of a raw file, or of a JPEG file where these count? A file that
/// has vanished is none.
bool is_supported_file(const std::filesystem::directory_entry& entry, bool include_jpeg);

}  // namespace quillfaren::photo
