#include "quillfaren/desktop/run_program.h"

#include <SDL3/SDL_process.h>
#include <spdlog/spdlog.h>

namespace quillfaren {

bool run_program(const std::vector<std::string>& arguments) {
    std::vector<const char*> pointers;
    for (const std::string& argument : arguments) pointers.push_back(argument.c_str());
    pointers.push_back(nullptr);
    SDL_Process* const process = SDL_CreateProcess(pointers.data(), false);
    if (process == nullptr) {
        spdlog::warn("Could not execute: {}", arguments.front());
        return false;
    }
    int exit_code = -1;
    SDL_WaitProcess(process, true, &exit_code);
    SDL_DestroyProcess(process);
    return exit_code == 0;
}

}  // namespace quillfaren
