#pragma once

#include <libraw/libraw.h>

#include <cstddef>
#include <cstdint>
#include <span>

namespace vantrel::ds {

/// A file in memory for LibRaw::open_datastream, to be used instead of LibRaw::open_buffer: damaged CR3 and IIQ files
/// send LibRaw's parsers in endless circles, and here they run out of reads and fail. Files that would make LibRaw read
/// or write where it must not fail at the first read. The stream and the bytes must outlive the processor's use of
/// them.
class LibRawStream : public LibRaw_buffer_datastream {
public:
    explicit LibRawStream(std::span<const std::byte> file);

    /// LibRaw fails at the first read after these.
    void allow_reads(std::int64_t count) { reads_left_ = count; }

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
    std::int64_t reads_left_ = 2'000'000;
};

}  // namespace vantrel::ds
