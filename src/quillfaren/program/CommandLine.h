#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "quillfaren/ApplicationInit.h"
#include "vantrel/common/Result.h"

namespace quillfaren {

/// What the user typed to start the program.
struct CommandLine {
    /// The folder or photo to open, absolute; empty when none was given.
    std::filesystem::path path;
    std::optional<std::string> verbosity;
    std::optional<std::string> compute_api;
    bool help = false;
    ApplicationInit init;

    /// A relative path counts from the working folder. Fails for options that don't exist and for missing values.
    static vantrel::Result<CommandLine> parse(int argument_count, const char* const* arguments);

    /// The text of `--help`.
    static std::string help_text();
};

}  // namespace quillfaren
