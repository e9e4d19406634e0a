#include <SDL3/SDL_init.h>
#include <spdlog/spdlog.h>

#include <filesystem>

#include "quillfaren/Application.h"
#include "quillfaren/desktop/dwt.h"
#include "quillfaren/diagnostics/crash_handler.h"
#include "quillfaren/diagnostics/fatal_report.h"
#include "quillfaren/diagnostics/logging.h"
#include "quillfaren/program/CommandLine.h"
#include "quillfaren/program/build_info.h"
#include "quillfaren/program/run.h"
#include "vantrel/common/large_memory.h"
#include "vantrel/common/resource_path.h"

namespace {

/// What the desktop is told about the program.
void set_metadata() {
    SDL_SetAppMetadataProperty(SDL_PROP_APP_METADATA_NAME_STRING, "Quillfaren");
    SDL_SetAppMetadataProperty(SDL_PROP_APP_METADATA_VERSION_STRING, QUILLFAREN_VERSION);
    SDL_SetAppMetadataProperty(SDL_PROP_APP_METADATA_IDENTIFIER_STRING, "com.tolmorvast.Quillfaren");
    SDL_SetAppMetadataProperty(SDL_PROP_APP_METADATA_CREATOR_STRING, "Tolm Orvast");
    SDL_SetAppMetadataProperty(SDL_PROP_APP_METADATA_COPYRIGHT_STRING, "Copyright Tolm Orvast");
    SDL_SetAppMetadataProperty(SDL_PROP_APP_METADATA_URL_STRING, QUILLFAREN_URL);
    SDL_SetAppMetadataProperty(SDL_PROP_APP_METADATA_TYPE_STRING, "application");
}

}  // namespace

int main(int argument_count, char** arguments) {
    quillfaren::crash::install_handlers(quillfaren::build_info);
    set_metadata();
    const auto data_folder = quillfaren::Application::pref_path();
    quillfaren::crash::set_spare_folder(data_folder);
    quillfaren::setup_logging(data_folder);
    quillfaren::install_assertion_reporter();
    quillfaren::dwt::init(data_folder);
    quillfaren::set_fatal_cleanup(quillfaren::dwt::shutdown);
    vantrel::lma_init();

    // Paths on the command line count from the working folder, which the program then leaves: it may lie on a drive
    // that is to be taken out.
    const auto command_line = quillfaren::CommandLine::parse(argument_count, arguments);
    std::error_code ignored;
    std::filesystem::current_path(vantrel::program_folder(), ignored);

    int exit_code = 1;
    if (command_line) {
        exit_code = quillfaren::run(*command_line);
    } else {
        spdlog::critical("{}", command_line.error().message);
    }
    quillfaren::dwt::shutdown();
    spdlog::shutdown();
    return exit_code;
}
