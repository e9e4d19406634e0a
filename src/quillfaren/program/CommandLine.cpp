#include "quillfaren/program/CommandLine.h"

#include <cxxopts.hpp>
#include <string>
#include <vector>

namespace quillfaren {
namespace {

enum class Takes { nothing, text };

constexpr struct {
    const char* group;
    const char* names;
    Takes takes;
    /// Shown in the help only; null for none.
    const char* shown_default;
    const char* help;
} option_rows[] = {
    {"", "i,file", Takes::text, nullptr, "RAW file or folder to open."},
    {"", "fullscreen", Takes::nothing, nullptr, "Launch Quillfaren in fullscreen"},
    {"", "render-thread", Takes::nothing, nullptr, "Run a dedicated thread for interacting with the graphics API."},
    {"", "v,verbosity", Takes::text, "debug", "Set verbosity level (off, trace, debug, info, warn, error, critical)."},
    {"", "h,help", Takes::nothing, nullptr, "Print CLI options"},
    {"", "include-jpeg", Takes::nothing, "false", "Include JPEG files when discovering images."},
    {"", "wait-for-tracy", Takes::nothing, nullptr, "Wait for a Tracy connection before launching the program."},
    {"", "self-profile", Takes::nothing, nullptr,
     "Launch tracy-capture as a subprocess to automatically capture the profile."},
    {"backend", "vk", Takes::nothing, nullptr, "Use Vulkan backend"},
    {"backend", "gl", Takes::nothing, nullptr, "Use OpenGL backend"},
    {"backend", "compute", Takes::text, "auto", "Force a certain compute API"},
    {"wm", "x11", Takes::nothing, nullptr, "Use X11 window creation."},
    {"wm", "wl", Takes::nothing, nullptr, "Use Wayland window creation."},
    {"develop", "frame-counter", Takes::nothing, nullptr, "Enable the frame counter widget to debug rerenders."},
    {"develop", "ifh", Takes::nothing, nullptr, "Enable IFH (infinitely fast hardware) rerendering."},
};

cxxopts::Options declare_options() {
    cxxopts::Options options("quillfaren", "Quillfaren --- develops photographs from camera raw files");
    options.positional_help("<file or folder>");
    for (const auto& row : option_rows) {
        std::shared_ptr<cxxopts::Value> value;
        if (row.takes == Takes::text) {
            value = cxxopts::value<std::string>();
        } else {
            value = cxxopts::value<bool>();
        }
        if (row.shown_default) value->default_value(row.shown_default);
        options.add_options(row.group)(row.names, row.help, value);
    }
    options.parse_positional("file");
    return options;
}

CommandLine read(const cxxopts::ParseResult& given) {
    // Every option counts by being there; the value of a switch is never read.
    const auto has = [&](const char* name) { return given.count(name) > 0; };
    const auto value = [&](const char* name) {
        return has(name) ? std::optional{given[name].as<std::string>()} : std::nullopt;
    };
    CommandLine line;
    line.help = has("help");
    line.verbosity = value("verbosity");
    line.compute_api = value("compute");
    if (const auto path = value("file"); path && !path->empty()) {
        std::error_code unknown_folder;
        line.path = std::filesystem::absolute(*path, unknown_folder);
    }
    line.init.frame_counter = has("frame-counter");
    line.init.include_jpeg = has("include-jpeg");
    line.init.fullscreen = has("fullscreen");
    line.init.ifh = has("ifh");
    line.init.render_thread = has("render-thread");
    line.init.vulkan = has("vk") && !has("gl");
    line.init.video_driver = has("x11") ? "x11" : has("wl") ? "wayland" : nullptr;
    return line;
}

}  // namespace

vantrel::Result<CommandLine> CommandLine::parse(int argument_count, const char* const* arguments) {
    try {
        return read(declare_options().parse(argument_count, arguments));
    } catch (const cxxopts::exceptions::exception& failure) {
        return vantrel::Error{.context = "command line", .message = failure.what()};
    }
}

std::string CommandLine::help_text() {
    // Left to itself, the library lists the groups in an order of its own.
    std::vector<std::string> groups;
    for (const auto& row : option_rows) {
        if (groups.empty() || groups.back() != row.group) groups.emplace_back(row.group);
    }
    return declare_options().help(groups);
}

}  // namespace quillfaren
