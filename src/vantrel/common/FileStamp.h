#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>

struct stat;

namespace vantrel {

/// What the file system tells about a file. A file that takes the place of another one differs in it, and one that was
/// written into since.
struct FileStamp {
    std::uint64_t inode = 0;
    std::uint64_t size_bytes = 0;
    std::int64_t modified_ns = 0;
    /// When the drive last changed its entry. New also for copies and renamed files that keep their `modified_ns`; but
    /// other permissions don't make it another file, so stamps are compared without this.
    std::int64_t changed_ns = 0;

    /// Of what a link leads to. Unset when there is nothing.
    static std::optional<FileStamp> of(const std::filesystem::path& path);
    static FileStamp from(const struct stat& status);
    /// Of an open file.
    static std::optional<FileStamp> of(int descriptor);
    /// Within the last seconds: somebody may still be writing the file.
    bool is_fresh() const;
    /// Within the last minute: if a part of the file is missing, its copy may have come to a halt. Drives and card
    /// readers take such pauses.
    bool is_recent() const;
    bool operator==(const FileStamp& other) const { return inode == other.inode && is_same_but_inode(other); }
    /// Some drives give a file another inode by themselves.
    bool is_same_but_inode(const FileStamp& other) const {
        return size_bytes == other.size_bytes && modified_ns == other.modified_ns;
    }
};

}  // namespace vantrel
