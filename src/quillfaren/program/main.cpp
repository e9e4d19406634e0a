#include <SDL3/SDL_init.h>
#include <spdlog/spdlog.h>

#include <filesystem>

#include "quillfaren/Application.h"
#include "quillfaren/diagnostics/fatal_report.h"
#include "quillfaren/diagnostics/logging.h"
#include "quillfaren/program/CommandLine.h"
#include "quillfaren/program/run.h"
#include "vantrel/common/large_memory.h"
#include "vantrel/common/resource_path.h"

namespace {

/// What the desktop is told about the program.
void set_metadata() {
    SDL_SetAppMetadataProperty(SDL_PROP_APP_METADATA_NAME_STRING, "Quillfaren");
    SDL_SetAppMetadataProperty(SDL_PROP_APP_METADATA_VERSION_STRING, QUILLFAREN_VERSION);
    SDL_SetAppMetadataProperty(SDL_PROP_APP_METADATA_IDENTIFIER_STRING, "quillfaren");
    SDL_SetAppMetadataProperty(SDL_PROP_APP_METADATA_CREATOR_STRING, "Tolm Orvast");
    SDL_SetAppMetadataProperty(SDL_PROP_APP_METADATA_TYPE_STRING, "application");
}

}  // namespace

int main(int argument_count, char** arguments) {
    set_metadata();
    quillfaren::setup_logging(quillfaren::Application::pref_path());
    quillfaren::install_assertion_reporter();
    vantrel::lma_init();

    // Paths on the command line count from the user's folder, which the program then leaves: it may lie on a drive that
    // is to be taken out.
    const auto command_line = quillfaren::CommandLine::parse(argument_count, arguments);
    std::error_code ignored;
    std::filesystem::current_path(vantrel::program_folder(), ignored);

    int exit_code = 1;
    if (command_line) {
        exit_code = quillfaren::run(*command_line);
    } else {
        spdlog::critical("{}", command_line.error().message);
    }
    spdlog::shutdown();
    return exit_code;
}
