#include "vantrel/common/atomic_file.h"

#include <fcntl.h>
#include <stdio.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <charconv>
#include <csignal>
#include <mutex>
#include <set>

#include "vantrel/common/FileDescriptor.h"

namespace vantrel {
namespace {

/// Temporary files are called ".<target>.<number>.quillfaren-<process>", which nobody gives a file by chance.
constexpr std::string_view temporary_mark = ".quillfaren-";

void tidy_once(const std::filesystem::path& folder) {
    static std::mutex mutex;
    // Never destroyed: objects in static storage save their files while the process ends.
    static auto& tidied = *new std::set<std::string>;
    if (const std::lock_guard lock(mutex); !tidied.insert(folder.native()).second) return;
    std::error_code failure;
    for (std::filesystem::directory_iterator entry(folder, failure), end; !failure && entry != end;
         entry.increment(failure)) {
        remove_if_abandoned(entry->path());
    }
}

Error write_error(const std::filesystem::path& path, const char* reason) {
    return Error{.context = "filesystem",
                 .message = fmt::format("Cannot write {}.", path.string()),
                 .system_error = {errno, std::generic_category()},
                 .reason = reason};
}

Error open_error(const std::filesystem::path& path, const char* reason) {
    Error error = write_error(path, reason);
    error.message = fmt::format("Cannot open {} for writing.", path.string());
    return error;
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

/// Makes an empty file beside the target, with the permissions that every new file of the user gets. Sets `path` to its
/// name.
FileDescriptor create_beside(const std::filesystem::path& target, std::filesystem::path& path) {
    static std::atomic<unsigned> next_number = 0;
    const auto name = target.filename().string().substr(0, 200);
    while (true) {
        path = target.parent_path() / fmt::format(".{}.{}{}{}", name, next_number++, temporary_mark, ::getpid());
        FileDescriptor file{::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666)};
        if (file || errno != EEXIST) return file;
    }
}

/// Gives the new file the permissions of the one that it replaces, if there is any.
bool take_over_permissions(int file, const std::filesystem::path& target) {
    struct stat status {};
    if (::stat(target.c_str(), &status) != 0) return true;
    return ::fchmod(file, status.st_mode & 07777) == 0 || errno == EPERM || errno == ENOTSUP;
}

/// As rename(), but fails with EEXIST instead of replacing a file.
int rename_to_free_name(const char* from, const char* to) {
    if (::renameat2(AT_FDCWD, from, AT_FDCWD, to, RENAME_NOREPLACE) == 0) return 0;
    if (errno != EINVAL && errno != ENOSYS) return -1;
    // The file system cannot refuse to replace; the check in between leaves only a moment for another file to appear.
    if (::faccessat(AT_FDCWD, to, F_OK, AT_SYMLINK_NOFOLLOW) == 0) {
        errno = EEXIST;
        return -1;
    }
    return ::rename(from, to);
}

/// Writes the content beside the target and then lets `put_in_place`, which works like rename(), give it its name.
/// Errors name `path`.
Result<void> write_beside(const std::filesystem::path& path, const std::filesystem::path& target,
                          std::span<const std::byte> content, int (*put_in_place)(const char* from, const char* to)) {
    tidy_once(target.parent_path());
    std::filesystem::path temporary;
    FileDescriptor file = create_beside(target, temporary);
    if (!file) return open_error(path, "The folder does not take a new file.");

    const char* failed_step = nullptr;
    // Permissions first, so that nobody can read what the old file hid from them.
    if (!take_over_permissions(file.get(), target)) {
        failed_step = "The permissions cannot be set.";
    } else if (!write_all(file.get(), content)) {
        failed_step = "The data cannot be written.";
    } else if (::fsync(file.get()) != 0 || !file.close()) {
        failed_step = "The data did not reach the disk.";
    } else if (put_in_place(temporary.c_str(), target.c_str()) != 0) {
        failed_step = "The new file cannot take its name.";
    }
    if (failed_step) {
        auto error = write_error(path, failed_step);
        ::unlink(temporary.c_str());
        return error;
    }
    return {};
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
        return open_error(path, "The file is write-protected.");
    }
    return write_beside(path, target, content, [](const char* from, const char* to) { return ::rename(from, to); });
}

Result<void> write_file_atomically(const std::filesystem::path& path, std::string_view content) {
    return write_file_atomically(path, std::as_bytes(std::span{content}));
}

Result<void> write_new_file_atomically(const std::filesystem::path& path, std::span<const std::byte> content) {
    return write_beside(path, path, content, rename_to_free_name);
}

bool is_name_taken(const std::filesystem::path& path) {
    std::error_code unknown;
    return std::filesystem::exists(std::filesystem::symlink_status(path, unknown));
}

std::error_code move_to_free_name(const std::filesystem::path& from, const std::filesystem::path& to) {
    if (rename_to_free_name(from.c_str(), to.c_str()) == 0) return {};
    return {errno, std::generic_category()};
}

void remove_if_abandoned(const std::filesystem::path& path) {
    const auto extension = path.extension().native();
    if (!extension.starts_with(temporary_mark) || !path.filename().native().starts_with('.')) return;
    const char* const end = extension.data() + extension.size();
    pid_t process = 0;
    if (std::from_chars(extension.data() + temporary_mark.size(), end, process).ptr != end || process <= 0) return;
    if (::kill(process, 0) != 0 && errno == ESRCH) ::unlink(path.c_str());
}

Result<std::filesystem::path> set_damaged_file_aside(const std::filesystem::path& path) {
    return put_under_free_name(path, [&](const std::filesystem::path& aside) {
        return rename_to_free_name(path.c_str(), aside.c_str()) == 0;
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
