#pragma once

#include <cstddef>
#include <span>

namespace vantrel::ds {

/// Decoders make a picture of nearly anything. What a file lacks while it is copied, or for ever after a copy that was
/// interrupted, shows in its bytes.
struct MissingPart {
    /// Of the picture's data, at its end. Many programs give a copy its full size first, and zeros stand for what is
    /// still to come. There may be some in sound files, for a black border.
    std::size_t bytes = 0;
    /// The file is shorter than it tells. Not every program tells the truth, but it explains why a photo can't be read.
    bool is_cut_off = false;
};

/// Reads little more than the file's directories and its end, unless something is missing.
MissingPart find_missing_part(std::span<const std::byte> file);

bool is_jpeg(std::span<const std::byte> file);

}  // namespace vantrel::ds
