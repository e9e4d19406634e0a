#include "quillfaren/photo/PhotoFile.h"

#include <sys/stat.h>

#include <array>
#include <fstream>
#include <string_view>

namespace quillfaren::photo {
namespace {

namespace fs = std::filesystem;

/// Holds the time of the picture, and in most formats the sizes of the parts that follow. No photo is smaller.
constexpr std::size_t beginning_bytes = 16384;

/// 0 when it can't be read.
std::uint64_t checksum_of_beginning(const fs::path& path) {
    std::array<char, beginning_bytes> bytes;
    std::ifstream file(path, std::ios::binary);
    file.read(bytes.data(), bytes.size());
    return file ? std::hash<std::string_view>()({bytes.data(), bytes.size()}) : 0;
}

}  // namespace

std::optional<FileStamp> FileStamp::of(const fs::path& path) {
    struct stat status {};
    if (::stat(path.c_str(), &status) != 0) return std::nullopt;
    return FileStamp{.inode = status.st_ino,
                     .size_bytes = static_cast<std::uint64_t>(status.st_size),
                     .modified_ns = status.st_mtim.tv_sec * 1'000'000'000LL + status.st_mtim.tv_nsec};
}

PhotoFile::FolderId PhotoFile::folder_id(const fs::path& file) {
    struct stat status {};
    return ::stat(file.parent_path().c_str(), &status) == 0 ? FolderId{status.st_dev, status.st_ino} : FolderId{};
}

PhotoFile::PhotoFile(fs::path path) : path_(std::move(path)), stamp_(FileStamp::of(path_)), folder_(folder_id(path_)) {}

void PhotoFile::read_beginning() {
    const std::uint64_t checksum = checksum_of_beginning(path_);
    // What was read may be another file already.
    if (FileStamp::of(path_) == stamp_) beginning_ = checksum;
}

PhotoFile::State PhotoFile::state() const {
    const auto now = FileStamp::of(path_);
    if (!now) {
        const FolderId folder = folder_id(path_);
        return folder == folder_ && folder != FolderId{} ? State::deleted : State::out_of_reach;
    }
    if (now == stamp_) return State::unchanged;
    const bool is_rewritten =
        !stamp_ || now->size_bytes != stamp_->size_bytes || now->modified_ns != stamp_->modified_ns;
    const std::uint64_t beginning = beginning_;
    const bool is_same = beginning == 0 ? !is_rewritten : beginning == checksum_of_beginning(path_);
    if (!is_same) return State::replaced;
    return is_rewritten ? State::rewritten : State::unchanged;
}

vantrel::Result<void> PhotoFile::check() const {
    const auto fail = [&](const char* what, std::error_code cause = {}) {
        return vantrel::Error{
            .context = "filesystem", .message = fmt::format("{} {}.", path_.string(), what), .system_error = cause};
    };
    switch (state()) {
        case State::unchanged:
        case State::rewritten:
            return {};
        case State::replaced:
            return fail("is another photo now, which you see when you open the folder again");
        case State::deleted:
            return fail("is not there", std::make_error_code(std::errc::no_such_file_or_directory));
        case State::out_of_reach:
            break;
    }
    return fail("is not there");
}

}  // namespace quillfaren::photo
