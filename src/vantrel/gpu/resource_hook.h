#pragma once

namespace vantrel::gpu {

/// Called after every renderer object that the engine creates, fills, reads or destroys. Empty: the one place to count
/// or stop at while looking for a fault on the GPU.
inline void gpu_resource_hook() {}

}  // namespace vantrel::gpu
