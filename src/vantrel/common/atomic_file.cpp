#include "vantrel/common/atomic_file.h"

#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "vantrel/common/FileDescriptor.h"

namespace vantrel {
namespace {

Error write_error(const std::filesystem::path& path, const char* reason) {
    return Error{.context = "filesystem",
                 .message = fmt::format("Cannot write {}.", path.string()),
                 .system_error = {errno, std::generic_category()},
                 .reason = reason};
}

bool write_all(int file, std::span<const std::byte> content) {
    while (!content.empty()) {
        const auto written = ::write(file, content.data(), content.size());
        if (written < 0) {
            if (errno == EINTR) continue;
            return false;
        }
        content = content.subspan(static_cast<std::size_t>(written));
    }
    return true;
}

/// The permissions the new file should get: those of the old one, or the usual ones under the process's mask.
mode_t wanted_permissions(const std::filesystem::path& path) {
    struct stat status {};
    if (::stat(path.c_str(), &status) == 0) return status.st_mode & 07777;
    return 0644;
}

/// Calls `put`, which leaves its reason in errno, with one name after another until one is free.
template <typename Put>
Result<std::filesystem::path> put_under_free_name(const std::filesystem::path& path, Put&& put) {
    for (int number = 1; number < 1000; ++number) {
        auto aside = path;
        aside += number == 1 ? std::string{".damaged"} : fmt::format(".damaged-{}", number);
        if (put(aside)) return aside;
        if (errno != EEXIST) break;
    }
    return Error{.context = "filesystem",
                 .message = fmt::format("Cannot set the damaged file {} aside.", path.string()),
                 .system_error = {errno, std::generic_category()}};
}

}  // namespace

Result<void> write_file_atomically(const std::filesystem::path& path, std::span<const std::byte> content) {
    std::error_code ignored;
    const auto resolved = std::filesystem::canonical(path, ignored);
    const auto target = resolved.empty() ? path : resolved;

    // A read-only file was protected on purpose; renaming over it would succeed all the same.
    if (::access(target.c_str(), F_OK) == 0 && ::access(target.c_str(), W_OK) != 0) {
        return write_error(path, "The file is write-protected.");
    }
    auto temporary = (target.parent_path() / ("." + target.filename().string().substr(0, 200) + ".XXXXXX")).string();
    FileDescriptor file{::mkostemp(temporary.data(), O_CLOEXEC)};
    if (!file) return write_error(path, "The folder does not take a new file.");

    const char* failed_step = nullptr;
    if (!write_all(file.get(), content)) {
        failed_step = "The data cannot be written.";
    } else if (::fchmod(file.get(), wanted_permissions(target)) != 0 && errno != EPERM && errno != ENOTSUP) {
        failed_step = "The permissions cannot be set.";
    } else if (::fsync(file.get()) != 0 || !file.close()) {
        failed_step = "The data did not reach the disk.";
    } else if (::rename(temporary.c_str(), target.c_str()) != 0) {
        failed_step = "The new file cannot take the old one's place.";
    }
    if (failed_step) {
        auto error = write_error(path, failed_step);
        ::unlink(temporary.c_str());
        return error;
    }
    return {};
}

Result<void> write_file_atomically(const std::filesystem::path& path, std::string_view content) {
    return write_file_atomically(path, std::as_bytes(std::span{content}));
}

Result<std::filesystem::path> set_damaged_file_aside(const std::filesystem::path& path) {
    return put_under_free_name(path, [&](const std::filesystem::path& aside) {
        if (::renameat2(AT_FDCWD, path.c_str(), AT_FDCWD, aside.c_str(), RENAME_NOREPLACE) == 0) return true;
        if (errno != EINVAL && errno != ENOSYS) return false;
        // The file system cannot refuse to replace; the check in between is good enough for a name nobody else uses.
        if (::access(aside.c_str(), F_OK) == 0) {
            errno = EEXIST;
            return false;
        }
        return ::rename(path.c_str(), aside.c_str()) == 0;
    });
}

Result<std::filesystem::path> copy_damaged_file_aside(const std::filesystem::path& path) {
    return put_under_free_name(path, [&](const std::filesystem::path& aside) {
        // A second name for the old data costs nothing, but memory cards have no such thing.
        if (::linkat(AT_FDCWD, path.c_str(), AT_FDCWD, aside.c_str(), AT_SYMLINK_FOLLOW) == 0) return true;
        if (errno == EEXIST) return false;
        std::error_code failure;
        std::filesystem::copy_file(path, aside, failure);
        errno = failure.value();
        return !failure;
    });
}

}  // namespace vantrel
