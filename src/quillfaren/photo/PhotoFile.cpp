#include "quillfaren/photo/PhotoFile.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include "quillfaren/exif/load_exif.h"
#include "vantrel/common/read_file.h"

namespace quillfaren::photo {
namespace {

namespace fs = std::filesystem;

/// Holds the time of the picture, and in most formats the sizes of the parts that follow. No photo is smaller.
constexpr std::size_t beginning_bytes = 16384;

/// 0 when it can't be read.
std::uint64_t checksum_of_beginning(const fs::path& path) {
    const auto bytes = vantrel::read_beginning(path, beginning_bytes);
    return bytes ? std::hash<std::string>()(*bytes) : 0;
}

/// 0 when the record doesn't tell when the photo was taken.
std::uint64_t checksum_of_shot(const ExifData& exif) {
    const auto taken = get_capture_date_time(exif);
    if (taken.year == 0) return 0;
    return std::hash<std::string>()(
        fmt::format("{}-{}-{} {}:{}:{}.{} {} {} {} {} {}", taken.year, taken.month, taken.day, taken.hour, taken.minute,
                    taken.second, taken.milliseconds, exif.text(exif.model), exif.exposure_time.value.value(),
                    exif.f_number.value.value(), exif.focal_length.value.value(), exif.iso_speed.value));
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

void PhotoFile::remember_content(const ExifData* exif) {
    const std::uint64_t beginning = checksum_of_beginning(path_);
    // What was read may be another file already.
    if (!has_only_grown() || (beginning_ != 0 && beginning_ != beginning)) return;
    beginning_ = beginning;
    if (exif) shot_ = checksum_of_shot(*exif);
}

bool PhotoFile::has_only_grown() const {
    const auto now = FileStamp::of(path_);
    return now && stamp_ && now->inode == stamp_->inode && now->size_bytes >= stamp_->size_bytes &&
           folder_id(path_) == folder_;
}

bool PhotoFile::has_known_beginning() const { return beginning_ != 0 && beginning_ == checksum_of_beginning(path_); }

bool PhotoFile::is_unchanged() const {
    const auto now = FileStamp::of(path_);
    if (!now || !stamp_) return false;
    if (now == stamp_) return true;
    return now->size_bytes == stamp_->size_bytes && now->modified_ns == stamp_->modified_ns &&
           (beginning_ == 0 || has_known_beginning());
}

PhotoFile::State PhotoFile::state() const {
    if (is_unchanged()) return State::unchanged;
    if (!FileStamp::of(path_)) {
        const FolderId folder = folder_id(path_);
        return folder == folder_ && folder != FolderId{} ? State::deleted : State::out_of_reach;
    }
    if (beginning_ == 0 ? has_only_grown() : has_known_beginning()) return State::rewritten;
    if (shot_ == 0) return State::replaced;
    const auto exif = load_exif_data(path_, nullptr);
    return exif && checksum_of_shot(**exif) == shot_ ? State::rewritten : State::replaced;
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
