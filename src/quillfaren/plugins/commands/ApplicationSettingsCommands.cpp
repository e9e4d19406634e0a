#include "quillfaren/plugins/commands/ApplicationSettingsCommands.h"

#include <spdlog/spdlog.h>

#include <algorithm>

#include "quillfaren/Application.h"
#include "quillfaren/actions/Command.h"
#include "quillfaren/settings/ApplicationSettings.h"
#include "quillfaren/text/text.h"

namespace quillfaren::plugins::commands {
namespace {

Setting* find_setting(Application& application, std::string_view key) {
    const auto& settings = application.settings().settings();
    const auto found = std::ranges::find(settings, key, &Setting::key);
    return found == settings.end() ? nullptr : *found;
}

CommandResult no_such_setting() {
    spdlog::error("no command matched");
    return CommandResult::answer("no command matched");
}

/// The settings of one kind whose keys begin with the line's only argument. One that is typed in full comes first.
template <typename Kind>
std::vector<Command::Completion> complete_key(Command& command, std::string_view line, Application& application) {
    std::vector<Command::Completion> completions;
    const auto words = split(line, ' ');
    if (words.size() != 2) return completions;
    for (const Setting* const setting : application.settings().settings()) {
        if (!setting->key.starts_with(words[1]) || dynamic_cast<const Kind*>(setting) == nullptr) continue;
        const auto text = fmt::format("{} {}", words[0], setting->key);
        completions.insert(setting->key == words[1] ? completions.begin() : completions.end(),
                           {.command = &command,
                            .text = text,
                            .label = fmt::format("{} <{}>", text, setting->display_name),
                            .hint = setting->display_name});
    }
    return completions;
}

class SetCommand final : public FunctionCommand {
public:
    SetCommand() : FunctionCommand(all_workspaces, {"set"}) {}

    CommandResult execute(const std::string& line, Application& application) override {
        const auto words = split(line, ' ');
        if (words.size() != 3) return CommandResult::failure("invalid syntax");
        spdlog::info("try to set '{}' to '{}'", words[1], words[2]);
        Setting* const setting = find_setting(application, words[1]);
        if (setting == nullptr) return no_such_setting();
        const auto parsed = setting->parse(std::string(words[2]));
        if (parsed) return {};
        const std::string message = "invalid argument: " + parsed.error().message;
        spdlog::error("{}", message);
        return CommandResult::failure(message);
    }

    std::vector<Completion> complete_arguments(const std::string& line, Application& application) override {
        if (count_command_arguments(line) == 2) return FunctionCommand::complete_arguments(line, application);
        return complete_key<Setting>(*this, line, application);
    }
};

class ToggleCommand final : public FunctionCommand {
public:
    ToggleCommand() : FunctionCommand(all_workspaces, {"toggle"}) {}

    CommandResult execute(const std::string& line, Application& application) override {
        const auto words = split(line, ' ');
        if (words.size() != 2) return CommandResult::failure("invalid syntax");
        spdlog::info("try to toggle '{}'", words[1]);
        Setting* const setting = find_setting(application, words[1]);
        if (setting == nullptr) return no_such_setting();
        auto* const flag = dynamic_cast<BoolSetting*>(setting);
        if (flag == nullptr) return CommandResult::answer("Setting is not of type bool");
        flag->set(!flag->get());
        return {};
    }

    std::vector<Completion> complete_arguments(const std::string& line, Application& application) override {
        return complete_key<BoolSetting>(*this, line, application);
    }
};

}  // namespace

ApplicationSettingsCommands::ApplicationSettingsCommands(Application& owner) : Plugin(owner, "ApplicationSettings") {
    commands = {
        std::make_shared<SetCommand>(), std::make_shared<ToggleCommand>(),
        make_command(all_workspaces, {"print_settings"}, always_ok([](Application& app) { app.settings().print(); }))};
}

}  // namespace quillfaren::plugins::commands
