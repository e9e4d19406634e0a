// Preloaded into the program, this plays a graphics card that offers too little OpenGL: only Mesa's software renderer
// gets a context.

#include <SDL3/SDL_video.h>
#include <dlfcn.h>

#include <cstdlib>

extern "C" SDL_GLContext SDL_GL_CreateContext(SDL_Window* window) {
    if (!std::getenv("LIBGL_ALWAYS_SOFTWARE")) return nullptr;
    return reinterpret_cast<decltype(&SDL_GL_CreateContext)>(::dlsym(RTLD_NEXT, "SDL_GL_CreateContext"))(window);
}
