#include "quillfaren/diagnostics/logging.h"

#include <spdlog/pattern_formatter.h>
#include <spdlog/sinks/ansicolor_sink.h>
#include <spdlog/sinks/basic_file_sink.h>

#include <cstdio>
#include <optional>
#include <utility>

#include "quillfaren/text/text.h"
#include "vantrel/common/log.h"
#include "vantrel/common/log_text.h"
#include "vexif/trace.h"

namespace quillfaren {
namespace {

using spdlog::level::level_enum;

constexpr std::pair<const char*, level_enum> loggers[] = {
    {"vl", level_enum::info},        {"vl:pipeline", level_enum::err}, {"vl:denoise", level_enum::err},
    {"vl:halide", level_enum::info}, {"vl:ds", level_enum::err},       {"vl:jrs", level_enum::err},
    {"qf", level_enum::info},        {"bgfx", level_enum::info},       {"qf:ai", level_enum::info},
    {"qf:lensfun", level_enum::err}, {"vexif", level_enum::err},       {"qf:thumbdb", level_enum::info},
    {"qf:timer", level_enum::err},
};

/// Thread, time, logger in bold, level, message.
constexpr const char* console_pattern = "%6t  %H:%M:%S,%e \x1b[1m%11n\x1b[0m:%^%-4!l%$ | %*";
constexpr const char* file_pattern = "[%t] %H:%M:%S,%f %11n:%^%-8l%$ | %*";

/// Stands for "%*" in the patterns: the message in one line.
class MessageInOneLine : public spdlog::custom_flag_formatter {
    void format(const spdlog::details::log_msg& message, const std::tm&, spdlog::memory_buf_t& target) override {
        const auto line = vantrel::log::in_one_line({message.payload.data(), message.payload.size()});
        target.append(line.data(), line.data() + line.size());
    }
    std::unique_ptr<spdlog::custom_flag_formatter> clone() const override {
        return std::make_unique<MessageInOneLine>();
    }
};

std::unique_ptr<spdlog::formatter> make_formatter(const char* pattern) {
    auto formatter = std::make_unique<spdlog::pattern_formatter>();
    formatter->add_flag<MessageInOneLine>('*').set_pattern(pattern);
    return formatter;
}

/// Null when the file cannot be written; the program goes on with the console alone.
spdlog::sink_ptr make_file_sink(const std::filesystem::path& path) {
    std::printf("Creating logfile: %s\n", path.c_str());
    try {
        auto sink = std::make_shared<spdlog::sinks::basic_file_sink_mt>(path.string(), true);
        sink->set_formatter(make_formatter(file_pattern));
        return sink;
    } catch (const spdlog::spdlog_ex& failure) {
        std::fprintf(stderr, "There is no log file: %s\n", failure.what());
        return nullptr;
    }
}

void on_logger_error(const std::string& message) {
    // Reporting may fail for the same reason, such as a full disk.
    static thread_local bool reporting = false;
    if (std::exchange(reporting, true)) return;
    spdlog::error("*** LOGGER ERROR ***: {}", message);
    reporting = false;
}

spdlog::logger& exif() {
    static auto& logger = vantrel::log::channel("vexif", level_enum::err);
    return logger;
}

/// The EXIF library formats its trace only while somebody reads it.
void update_exif_trace() {
    vexif::trace_callback = [](const char* line) { exif().debug("{}", line); };
    vexif::trace_enabled = exif().should_log(level_enum::debug);
}

std::optional<level_enum> parse_level(std::string_view word) {
    const auto level = spdlog::level::from_str(std::string{word});
    // The library takes every unknown word for "off".
    if (level == level_enum::off && word != "off") return std::nullopt;
    return level;
}

vantrel::Error verbosity_error(std::string message) { return {.context = "verbosity", .message = std::move(message)}; }

vantrel::Result<void> set_logger_verbosity(std::string_view entry) {
    const auto equals = entry.find('=');
    if (equals == std::string_view::npos) {
        return verbosity_error("Verbosity format violated: <loggername>=<verbosity>[,...]");
    }
    const auto name = entry.substr(0, equals);
    const auto word = entry.substr(equals + 1);
    const auto logger = spdlog::get(std::string{name});
    if (!logger) return verbosity_error(fmt::format("Logger not found: {}", name));
    const auto level = parse_level(word);
    if (!level) return verbosity_error(fmt::format("Invalid verbosity: {}", word));
    logger->set_level(*level);
    spdlog::info("Set logger {} to verbosity {}", name, word);
    return {};
}

}  // namespace

void setup_logging(const std::filesystem::path& data_folder) {
    auto console = std::make_shared<spdlog::sinks::ansicolor_stdout_sink_mt>();
    console->set_formatter(make_formatter(console_pattern));
    std::vector<spdlog::sink_ptr> sinks{std::move(console)};
    if (auto file = make_file_sink(data_folder / "quillfaren.log")) sinks.push_back(std::move(file));

    spdlog::set_level(level_enum::info);
    for (const auto& [name, level] : loggers) {
        auto logger = std::make_shared<spdlog::logger>(name, sinks.begin(), sinks.end());
        logger->set_level(level);
        logger->flush_on(level_enum::warn);
        spdlog::register_logger(std::move(logger));
    }
    spdlog::set_default_logger(spdlog::get("qf"));
    spdlog::set_error_handler(on_logger_error);
    update_exif_trace();
}

vantrel::Result<void> set_verbosity(std::string_view verbosity) {
    if (verbosity.find('=') == std::string_view::npos) {
        const auto level = parse_level(verbosity);
        if (!level) return verbosity_error(fmt::format("Invalid verbosity: {}", verbosity));
        spdlog::set_level(*level);
    } else {
        for (const auto entry : split(verbosity, ',')) {
            if (auto applied = set_logger_verbosity(entry); !applied) return applied;
        }
    }
    update_exif_trace();
    return {};
}

void flush_logs() {
    spdlog::apply_all([](const std::shared_ptr<spdlog::logger>& logger) { logger->flush(); });
}

namespace log {

spdlog::logger& renderer() {
    static auto& logger = vantrel::log::channel("bgfx", level_enum::info);
    return logger;
}

}  // namespace log
}  // namespace quillfaren
