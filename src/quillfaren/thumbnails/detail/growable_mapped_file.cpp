#include "quillfaren/thumbnails/detail/growable_mapped_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <thread>

namespace growmap {
namespace {

using vantrel::Error;
using vantrel::Result;

Error system_failure(std::string message, int code = errno) {
    return {.context = "filesystem", .message = std::move(message), .system_error = {code, std::generic_category()}};
}

std::uint64_t page_size() {
    static const auto size = static_cast<std::uint64_t>(::sysconf(_SC_PAGESIZE));
    return size;
}
std::uint64_t page_floor(std::uint64_t offset) { return offset / page_size() * page_size(); }
std::uint64_t page_ceiling(std::uint64_t offset) { return page_floor(offset + page_size() - 1); }

/// Two programs that write one file would destroy it. One that is about to end gets the time to do so.
bool lock_for_this_program(int file) {
    for (int attempts = 30; ::flock(file, LOCK_EX | LOCK_NB) != 0; --attempts) {
        if (attempts == 0 || (errno != EWOULDBLOCK && errno != EINTR)) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return true;
}

}  // namespace

void growable_mapped_file::Unmap::operator()(std::byte* address) const { ::munmap(address, size_bytes); }

Result<growable_mapped_file> growable_mapped_file::open(const std::filesystem::path& path, std::uint64_t reserved_bytes,
                                                        unsigned mode) {
    const auto message = fmt::format("Cannot open {}.", path.string());
    vantrel::FileDescriptor file{::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, mode)};
    if (!file) return system_failure(message);
    struct stat status {};
    if (::fstat(file.get(), &status) != 0) return system_failure(message);
    if (!S_ISREG(status.st_mode)) return system_failure(message, EINVAL);
    if (!lock_for_this_program(file.get())) {
        auto failure = system_failure(message);
        if (failure.system_error == std::errc::operation_would_block) failure.reason = "Another program uses it.";
        return failure;
    }
    // Its last user may have changed it until now.
    if (::fstat(file.get(), &status) != 0) return system_failure(message);

    const auto size = static_cast<std::uint64_t>(status.st_size);
    const auto range = page_ceiling(std::max({reserved_bytes, size, std::uint64_t{1}}));
    void* address = ::mmap(nullptr, range, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (address == MAP_FAILED) return system_failure(message);

    growable_mapped_file opened(std::move(file), Reservation(static_cast<std::byte*>(address), {range}));
    if (const auto mapped = opened.map_up_to(size); !mapped) return mapped.error();
    return opened;
}

Result<void> growable_mapped_file::map_up_to(std::uint64_t new_size) {
    // The page that the old end lies in is mapped as a whole.
    const auto begin = page_ceiling(size_);
    if (new_size > begin && ::mmap(reservation_.get() + begin, new_size - begin, PROT_READ, MAP_SHARED | MAP_FIXED,
                                   file_.get(), static_cast<off_t>(begin)) == MAP_FAILED) {
        return system_failure("Cannot map a file.");
    }
    size_ = new_size;
    return {};
}

Result<void> growable_mapped_file::resize(std::uint64_t new_size) {
    if (new_size > capacity()) return system_failure("A file can't grow any more.", EFBIG);
    if (new_size > size_) {
        const int code =
            ::posix_fallocate(file_.get(), static_cast<off_t>(size_), static_cast<off_t>(new_size - size_));
        if (code != 0) return system_failure("A file can't grow.", code);
        return map_up_to(new_size);
    }
    const auto begin = page_ceiling(new_size);
    if (size_ > begin && ::mmap(reservation_.get() + begin, page_ceiling(size_) - begin, PROT_NONE,
                                MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_FIXED, -1, 0) == MAP_FAILED) {
        return system_failure("Cannot unmap a file.");
    }
    size_ = new_size;
    if (::ftruncate(file_.get(), static_cast<off_t>(new_size)) != 0) return system_failure("A file can't shrink.");
    return {};
}

Result<void> growable_mapped_file::read(std::uint64_t offset, std::span<std::byte> target) const {
    while (!target.empty()) {
        const auto count = ::pread(file_.get(), target.data(), target.size(), static_cast<off_t>(offset));
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return system_failure("A file can't be read.");
        if (count == 0) return system_failure("A file has become too short.", EIO);
        target = target.subspan(static_cast<std::size_t>(count));
        offset += static_cast<std::uint64_t>(count);
    }
    return {};
}

Result<void> growable_mapped_file::write(std::uint64_t offset, std::span<const std::byte> source) {
    while (!source.empty()) {
        const auto count = ::pwrite(file_.get(), source.data(), source.size(), static_cast<off_t>(offset));
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return system_failure("A file can't be written.");
        source = source.subspan(static_cast<std::size_t>(count));
        offset += static_cast<std::uint64_t>(count);
    }
    return {};
}

Result<void> growable_mapped_file::sync(std::uint64_t offset, std::uint64_t size_bytes) const {
    const auto begin = page_floor(offset);
    if (::msync(reservation_.get() + begin, offset + size_bytes - begin, MS_SYNC) != 0) {
        return system_failure("A file can't be written.");
    }
    return {};
}

}  // namespace growmap
