#pragma once

#include <memory>
#include <string>
#include <utility>

#include "vantrel/jrs/ResRef.h"

namespace vantrel::gpu {

/// Holds a renderer object as a resource, so that it dies on the GPU thread.
template <typename T>
struct GpuObject {
    std::unique_ptr<T> object;

    MemoryUsage memory_usage() const { return memory_usage_of(object); }
};

}  // namespace vantrel::gpu

template <typename T>
struct vantrel::jrs::ResourceTraits<vantrel::gpu::GpuObject<T>> {
    static constexpr bool gpu = true;
};

namespace vantrel::gpu {

/// A new Texture, FrameBuffer or the like that several threads may hold. Whichever drops it last, it is destroyed on
/// the GPU thread. Any thread.
template <typename T>
std::shared_ptr<T> make_gpu_object(jrs::JobSystem& jobs, std::string name) {
    const auto resource = jrs::make_resource<GpuObject<T>>(jobs, std::move(name));
    resource.produce(GpuObject<T>{std::make_unique<T>()});
    auto holder = resource.share();
    T* object = holder->object.get();
    return std::shared_ptr<T>(std::move(holder), object);
}

}  // namespace vantrel::gpu
