#pragma once

#include <libraw/libraw.h>

#include <cstddef>
#include <limits>
#include <span>

namespace vantrel::ds {

/// A file in memory for LibRaw::open_datastream, to be used instead of LibRaw::open_buffer: damaged CR3 and IIQ files
/// send LibRaw's parsers in endless circles, and here they run out of reads and fail. Files that would make LibRaw read
/// or write where it must not fail at the first read. The stream and the bytes must outlive the processor's use of
/// them.
class LibRawStream : public LibRaw_buffer_datastream {
public:
    explicit LibRawStream(std::span<const std::byte> file);

    /// Call this once the file is open: unpacking the image takes as many reads as it takes.
    void allow_unlimited_reads() { reads_left_ = std::numeric_limits<long>::max(); }

    int read(void* target, std::size_t size, std::size_t count) override {
        count_read();
        return LibRaw_buffer_datastream::read(target, size, count);
    }
    int seek(INT64 offset, int origin) override {
        count_read();
        return LibRaw_buffer_datastream::seek(offset, origin);
    }
    int get_char() override {
        count_read();
        return LibRaw_buffer_datastream::get_char();
    }

private:
    /// LibRaw catches its own exceptions and returns them as error codes.
    void count_read() {
        if (--reads_left_ < 0) throw LIBRAW_EXCEPTION_IO_CORRUPT;
    }

    /// Files of all makers open with fewer than 2000 reads, those with long tables with some 100,000.
    long reads_left_ = 2'000'000;
};

}  // namespace vantrel::ds
