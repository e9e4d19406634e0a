#pragma once

#include <cstddef>

namespace vantrel {

/// The allocator behind all image buffers: blocks come from one large reserved address range and return to it, so that
/// buffers of tens of megabytes neither fragment the heap nor cost a system call each. Any thread.

/// Reserves the address range; the program calls it once, after its loggers exist. Without this call, or when the
/// system refuses the range, every block comes from the C heap.
void lma_init();

/// A block of at least `size_bytes` at a multiple of `alignment`, a power of two. Null when there is no memory left.
void* lma_aligned_alloc(std::size_t alignment, std::size_t size_bytes);

/// Gives back a block of `lma_aligned_alloc`; null is ignored.
void lma_aligned_free(void* block);

/// Returns to the system the memory that free blocks keep for the next image. That image then takes longer to fill.
void lma_trim();

}  // namespace vantrel
