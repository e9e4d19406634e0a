#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <span>

#include "vantrel/common/FileDescriptor.h"
#include "vantrel/common/Result.h"

namespace growmap {

/// A file in memory that grows while pointers into it stay valid: its mapping begins at the start of an address range
/// that is reserved once, for all that the file may ever hold.
///
/// The mapping is for reading. Writes go through `write`, because a full or broken disk would end the process when it
/// strikes behind a plain assignment.
///
/// One thread at a time may change the file. Any thread may read what has been written.
class growable_mapped_file {
public:
    /// Creates the file when it is missing, with this mode less the process's mask. Follows no symbolic link, and waits
    /// a moment for the file when another program has it open through this class. Reserves at least the file's
    /// present size.
    static vantrel::Result<growable_mapped_file> open(const std::filesystem::path& path, std::uint64_t reserved_bytes,
                                                      unsigned mode = 0666);

    growable_mapped_file(growable_mapped_file&& other) noexcept = default;
    growable_mapped_file& operator=(growable_mapped_file&& other) noexcept = default;
    /// Doesn't wait for the disk.
    ~growable_mapped_file() = default;

    /// The same address at all times.
    const std::byte* data() const { return reservation_.get(); }
    std::uint64_t size() const { return size_; }
    std::uint64_t capacity() const { return reservation_.get_deleter().size_bytes; }

    /// Sets the file's size. New bytes are zero and have their place on the disk. Fails beyond the capacity and when
    /// the disk is full; the size is as it was then.
    vantrel::Result<void> resize(std::uint64_t new_size);

    /// Both are for bytes inside the file. `read` is made for large pieces, and survives a medium that is gone.
    vantrel::Result<void> read(std::uint64_t offset, std::span<std::byte> target) const;
    vantrel::Result<void> write(std::uint64_t offset, std::span<const std::byte> source);

    /// Returns once the bytes are on the disk.
    vantrel::Result<void> sync(std::uint64_t offset, std::uint64_t size_bytes) const;

private:
    struct Unmap {
        std::uint64_t size_bytes = 0;
        void operator()(std::byte* address) const;
    };
    using Reservation = std::unique_ptr<std::byte, Unmap>;

    growable_mapped_file(vantrel::FileDescriptor file, Reservation reservation)
        : file_(std::move(file)), reservation_(std::move(reservation)) {}

    /// Maps what lies between the present and the new size.
    vantrel::Result<void> map_up_to(std::uint64_t new_size);

    vantrel::FileDescriptor file_;
    Reservation reservation_;
    std::uint64_t size_ = 0;
};

}  // namespace growmap
