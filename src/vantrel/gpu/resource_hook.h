#pragma once

namespace vantrel::gpu {

/// Called after each creation, upload, download and destruction of a Texture or FrameBuffer. Does nothing: it is a
/// place for a counter or a breakpoint when you look for a fault on the GPU.
inline void gpu_resource_hook() {}

}  // namespace vantrel::gpu
