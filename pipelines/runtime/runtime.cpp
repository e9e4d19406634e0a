// What every program with image pipelines needs of the Halide runtime, installed before main() runs.

#include <HalideRuntime.h>
#include <dlfcn.h>
#include <sanitizer/tsan_interface.h>

#include <string>

#include "vantrel/common/compute_api.h"
#include "vantrel/common/log.h"

namespace {

/// Halide's own handler ends the process. With this one the pipeline returns its error code to the caller.
void handle_error(void*, const char* message) {
    vantrel::log::halide().error("{}", message);
    vantrel::note_pipeline_error(message);
}

/// Halide asks for "libOpenCL.so", which only development packages bring; drivers bring "libOpenCL.so.1".
void* load_library(const char* name) {
    if (void* library = ::dlopen(name, RTLD_LAZY)) return library;
    return ::dlopen((std::string{name} + ".1").c_str(), RTLD_LAZY);
}

#ifdef __SANITIZE_THREAD__
/// Halide's own threads run the loops where there is no engine. The thread sanitizer cannot see their locks, so this
/// tells it what they ensure: the tasks come after all that precedes the loop, and before all that follows it.
int run_loop_in_known_order(void* user_context, halide_task_t task, int first, int count, std::uint8_t* closure) {
    struct Loop {
        halide_task_t task;
        std::uint8_t* closure;
        char begun = 0;
        char ended = 0;
    } loop{task, closure};
    const auto run_task = [](void* context, int index, std::uint8_t* loop_bytes) {
        Loop& self = *reinterpret_cast<Loop*>(loop_bytes);
        __tsan_acquire(&self.begun);
        const int result = self.task(context, index, self.closure);
        __tsan_release(&self.ended);
        return result;
    };
    __tsan_release(&loop.begun);
    const int result =
        halide_default_do_par_for(user_context, run_task, first, count, reinterpret_cast<std::uint8_t*>(&loop));
    __tsan_acquire(&loop.ended);
    return result;
}
#endif

[[gnu::constructor]] void install_hooks() {
    halide_set_error_handler(handle_error);
    halide_set_custom_load_library(load_library);
#ifdef __SANITIZE_THREAD__
    halide_set_custom_do_par_for(run_loop_in_known_order);
#endif
}

}  // namespace

// In place of the runtime's own, which release its devices when the process ends. They abort it when a device has
// failed, and the drivers do that by themselves.
extern "C" void halide_cuda_cleanup() {}
extern "C" void halide_opencl_cleanup() {}
