#include "kiv/widgets/detail/folder_listing.h"

#include <algorithm>
#include <cctype>
#include <fstream>
#include <set>
#include <sstream>
#include <string_view>

namespace kiv {

namespace fs = std::filesystem;

namespace {

/// Small and capital letters alike.
bool comes_before(const FolderEntry& a, const FolderEntry& b) {
    const auto lower = [](char c) { return std::tolower(static_cast<unsigned char>(c)); };
    return std::ranges::lexicographical_compare(a.path, b.path, {}, lower, lower);
}

std::error_code access_error(const fs::path& path) {
    std::error_code error;
    static_cast<void>(fs::last_write_time(path, error));
    return error;
}

std::set<std::string, std::less<>> disk_file_systems(std::istream& file_systems) {
    if (!file_systems) return {"ext2", "ext3", "ext4", "btrfs", "fuseblk"};
    std::set<std::string, std::less<>> types;
    std::string line;
    while (std::getline(file_systems, line)) {
        std::istringstream words(line);
        std::string type;
        // Those without a device begin with "nodev"; squashfs holds the images of installed programs.
        if (words >> type && type != "nodev" && type != "squashfs") types.insert(type);
    }
    return types;
}

/// The kernel writes blanks and backslashs as \ and three octal digits.
std::string decode_octal(std::string_view text) {
    std::string decoded;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const std::string_view digits = text.substr(i + 1).substr(0, 3);
        const bool is_escape = text[i] == '\\' && digits.size() == 3 &&
                               std::ranges::all_of(digits, [](char digit) { return '0' <= digit && digit <= '7'; });
        if (!is_escape) {
            decoded += text[i];
            continue;
        }
        decoded += static_cast<char>((digits[0] - '0') * 64 + (digits[1] - '0') * 8 + (digits[2] - '0'));
        i += 3;
    }
    return decoded;
}

}  // namespace

FolderListing list_folder(const fs::path& folder, bool with_files) {
    FolderListing listing;
    fs::directory_iterator entry(folder, fs::directory_options::skip_permission_denied, listing.error);
    for (std::error_code end; !listing.error && !end && entry != fs::directory_iterator(); entry.increment(end)) {
        std::error_code error;
        const bool is_directory = entry->is_directory(error);
        if (error || (!is_directory && !(with_files && entry->is_regular_file(error)))) continue;
        const fs::path target = fs::canonical(entry->path(), error);
        if (error) continue;
        listing.entries.push_back({.path = entry->path().string(),
                                   .target = target.string(),
                                   .is_directory = is_directory,
                                   .is_hidden = entry->path().filename().string().starts_with('.'),
                                   .error = access_error(entry->path())});
    }
    std::ranges::sort(listing.entries, comes_before);
    return listing;
}

FolderListing list_machine(const std::vector<std::string>& user_folders) {
    FolderListing listing;
    std::error_code error;
    for (const std::string& folder : user_folders) {
        if (!fs::is_directory(folder, error)) continue;
        listing.entries.push_back({.path = folder, .target = folder, .is_place = true, .error = access_error(folder)});
    }
    std::ifstream mounts("/proc/mounts");
    std::ifstream file_systems("/proc/filesystems");
    for (const std::string& mount : disk_mount_points(mounts, file_systems)) {
        // Containers mount single files.
        if (fs::is_regular_file(mount, error)) continue;
        listing.entries.push_back({.path = mount, .target = mount, .is_mount = true, .error = access_error(mount)});
    }
    return listing;
}

std::vector<std::string> disk_mount_points(std::istream& mounts, std::istream& file_systems) {
    const auto types = disk_file_systems(file_systems);
    std::vector<std::string> found;
    std::string line;
    while (std::getline(mounts, line)) {
        std::istringstream words(line);
        std::string device;
        std::string mount;
        std::string type;
        if (words >> device >> mount >> type && types.contains(type)) found.push_back(decode_octal(mount));
    }
    return found;
}

}  // namespace kiv
