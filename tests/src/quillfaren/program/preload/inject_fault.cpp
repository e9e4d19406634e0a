// Preloaded into the program, this makes it fail when its window is closed, in the way that INJECT_FAULT names.

#include <SDL3/SDL_events.h>
#include <dirent.h>
#include <dlfcn.h>
#include <pthread.h>

#include <atomic>
#include <cstdlib>
#include <stdexcept>
#include <string_view>

namespace {

std::atomic<bool> worker_must_fail = false;

[[gnu::noinline]] void write_to_bad_address() {
    int* volatile address = reinterpret_cast<int*>(0x1234);
    *address = 1;
}

[[gnu::noinline]] int use_up_stack(int depth) {
    volatile char block[1024] = {};
    return depth < 0 ? 0 : use_up_stack(depth + 1) + block[depth % 1024];
}

std::string_view fault() { return std::getenv("INJECT_FAULT"); }

void fail() {
    if (fault().starts_with("write")) write_to_bad_address();
    if (fault().starts_with("recurse")) use_up_stack(0);
    if (fault().starts_with("abort")) std::abort();
    if (fault().starts_with("throw")) throw std::runtime_error("Nobody catches this.");
}

template <typename Function>
Function* original(Function*, const char* name) {
    return reinterpret_cast<Function*>(::dlsym(RTLD_NEXT, name));
}

}  // namespace

extern "C" bool SDL_PollEvent(SDL_Event* event) {
    const bool has_event = original(SDL_PollEvent, "SDL_PollEvent")(event);
    if (!has_event || !event || event->type != SDL_EVENT_QUIT) return has_event;
    if (!fault().ends_with("on a worker")) fail();
    // A worker scans a folder that is dropped.
    worker_must_fail = true;
    event->drop = {};
    event->drop.type = SDL_EVENT_DROP_FILE;
    event->drop.data = std::getenv("XDG_DATA_HOME");
    return true;
}

extern "C" dirent* readdir(DIR* folder) {
    char thread[16] = "";
    ::pthread_getname_np(::pthread_self(), thread, sizeof thread);
    if (std::string_view(thread).starts_with("Worker") && worker_must_fail.exchange(false)) fail();
    return original(readdir, "readdir")(folder);
}
