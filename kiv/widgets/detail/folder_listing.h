#pragma once

#include <filesystem>
#include <iosfwd>
#include <string>
#include <system_error>
#include <vector>

/// Reads what the file browser shows. These functions may wait for a slow disk, and for ever if it doesn't answer: call
/// them on a thread that nobody waits for. A dead disk that is only mounted or linked in the folder delays them by a
/// few seconds at most. Any thread.
namespace kiv {

struct FolderEntry {
    /// As listed: the folder's path and the name.
    std::string path;
    /// The same with all links resolved. `list_machine` resolves none.
    std::string target;
    bool is_directory = true;
    /// Its name begins with a dot.
    bool is_hidden = false;
    /// A disk, by the folder at which it is mounted.
    bool is_mount = false;
    /// One of the user's own folders.
    bool is_place = false;
    /// It can't be read.
    std::error_code error;
};

struct FolderListing {
    /// From `list_folder` sorted by name, with folders and files mixed.
    std::vector<FolderEntry> entries;
    /// Why the folder itself could not be read, if so.
    std::error_code error;
};

FolderListing list_folder(const std::filesystem::path& folder, bool with_files);

/// The given folders, as far as they exist, then the disks.
FolderListing list_machine(const std::vector<std::string>& user_folders);

/// Where disks are mounted, from the texts of /proc/mounts and /proc/filesystems. When the latter can't be read, the
/// usual file systems of disks count.
std::vector<std::string> disk_mount_points(std::istream& mounts, std::istream& file_systems);

}  // namespace kiv
