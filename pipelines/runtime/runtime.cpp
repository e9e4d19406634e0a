// What every program with image pipelines needs of the Halide runtime, installed before main() runs.

#include <HalideRuntime.h>
#include <dlfcn.h>

#include <string>

#include "vantrel/common/log.h"

namespace {

/// Without this test Halide takes the first variant of a pipeline, CUDA, on every machine, and then fails for want of a
/// device. A program that has found a working device installs a test of its own that allows it.
int refuse_devices(int count, const std::uint64_t* features) {
    for (const int device : {halide_target_feature_cuda, halide_target_feature_opencl}) {
        if (device / 64 < count && (features[device / 64] >> (device % 64) & 1) != 0) return 0;
    }
    return halide_default_can_use_target_features(count, features);
}

/// Halide's own handler ends the process. With this one the pipeline returns its error code to the caller.
void log_error(void*, const char* message) { vantrel::log::halide().critical("{}", message); }

/// Halide asks for "libOpenCL.so", which only development packages bring; drivers bring "libOpenCL.so.1".
void* load_library(const char* name) {
    if (void* library = ::dlopen(name, RTLD_LAZY)) return library;
    return ::dlopen((std::string{name} + ".1").c_str(), RTLD_LAZY);
}

[[gnu::constructor]] void install_hooks() {
    halide_set_custom_can_use_target_features(refuse_devices);
    halide_set_error_handler(log_error);
    halide_set_custom_load_library(load_library);
}

}  // namespace
