#include "quillfaren/desktop/run_program.h"

#include <SDL3/SDL_process.h>
#include <spdlog/spdlog.h>

namespace quillfaren {
namespace {

/// Returns null when the program cannot be run.
SDL_Process* create_process(const std::vector<std::string>& arguments, bool in_background) {
    std::vector<const char*> pointers;
    for (const std::string& argument : arguments) pointers.push_back(argument.c_str());
    pointers.push_back(nullptr);
    const SDL_PropertiesID properties = SDL_CreateProperties();
    SDL_SetPointerProperty(properties, SDL_PROP_PROCESS_CREATE_ARGS_POINTER, pointers.data());
    SDL_SetBooleanProperty(properties, SDL_PROP_PROCESS_CREATE_BACKGROUND_BOOLEAN, in_background);
    SDL_Process* const process = SDL_CreateProcessWithProperties(properties);
    SDL_DestroyProperties(properties);
    if (process == nullptr) spdlog::warn("Could not execute: {}", arguments.front());
    return process;
}

}  // namespace

bool run_program(const std::vector<std::string>& arguments) {
    SDL_Process* const process = create_process(arguments, false);
    if (process == nullptr) return false;
    int exit_code = -1;
    SDL_WaitProcess(process, true, &exit_code);
    SDL_DestroyProcess(process);
    return exit_code == 0;
}

void start_program(const std::vector<std::string>& arguments) { SDL_DestroyProcess(create_process(arguments, true)); }

}  // namespace quillfaren
