#include "vantrel/common/FileStamp.h"

#include <sys/stat.h>

#include <chrono>

namespace vantrel {

FileStamp FileStamp::from(const struct stat& status) {
    return {.inode = status.st_ino,
            .size_bytes = static_cast<std::uint64_t>(status.st_size),
            .modified_ns = status.st_mtim.tv_sec * 1'000'000'000LL + status.st_mtim.tv_nsec};
}

std::optional<FileStamp> FileStamp::of(const std::filesystem::path& path) {
    struct stat status {};
    if (::stat(path.c_str(), &status) != 0) return std::nullopt;
    return from(status);
}

std::optional<FileStamp> FileStamp::of(int descriptor) {
    struct stat status {};
    if (::fstat(descriptor, &status) != 0) return std::nullopt;
    return from(status);
}

bool FileStamp::is_fresh() const {
    using namespace std::chrono;
    const auto age = system_clock::now().time_since_epoch() - nanoseconds(modified_ns);
    return age > -1s && age < 5s;
}

}  // namespace vantrel
