#include "quillfaren/actions/Command.h"

#include <fmt/format.h>

#include <algorithm>
#include <stdexcept>

#include "quillfaren/Application.h"
#include "quillfaren/text/text.h"

namespace quillfaren {

Command::Match match_command_name(std::string_view name, std::string_view line) {
    if (line.empty()) return Command::Match::none;
    if (line.size() < name.size()) return name.starts_with(line) ? Command::Match::partial : Command::Match::none;
    const bool name_ends = line.size() == name.size() || line[name.size()] == ' ';
    return line.starts_with(name) && name_ends ? Command::Match::full : Command::Match::none;
}

void CommandReport::tell(const CommandResult& result) const {
    if (*answer_) {
        *answer_ = result;
        return;
    }
    application_.show_status_message(result.message.substr(0, result.message.find('\n')), 10'000);
    if (result.error) application_.report_error({.context = "command", .message = result.message}, {});
}

CommandResult CommandReport::end_command() const { return *std::exchange(*answer_, std::nullopt); }

FunctionCommand::FunctionCommand(int workspace_mask, std::vector<std::string> names, Callback callback)
    : workspace_mask_(workspace_mask), names_(std::move(names)), callback_(std::move(callback)) {}

CommandResult FunctionCommand::execute(const std::string& line, Application& application) {
    if (callback_) return callback_(line, application);
    return {.error = true,
            .message = fmt::format("No callback for command: {}", names_.empty() ? "" : names_.front()),
            .close_command_bar = true};
}

Command::Match FunctionCommand::matches(const std::string& line, Application& application) const {
    if ((workspace_mask_ & application.workspace_type()) == 0) return Match::none;
    auto best = Match::none;
    for (const auto& name : names_) best = std::max(best, match_command_name(name, line));
    return best;
}

std::vector<Command::Completion> FunctionCommand::complete(const std::string& line, Application& application) {
    std::vector<Completion> completions;
    // Names typed in full come first: an alias that is complete wins over a longer name that could still follow.
    if (std::ranges::any_of(names_, [&](const auto& name) { return match_command_name(name, line) == Match::full; })) {
        completions = complete_arguments(line, application);
    }
    for (const auto& name : names_) {
        if (match_command_name(name, line) == Match::partial) completions.push_back({.command = this, .text = name});
    }
    return completions;
}

std::vector<Command::Completion> FunctionCommand::complete_arguments(const std::string& line, Application&) {
    return {{.command = this, .text = line}};
}

std::vector<Command::Completion> FunctionCommand::complete_options(std::string_view line,
                                                                   const std::vector<std::string_view>& options,
                                                                   std::string_view pattern) {
    std::vector<Completion> completions;
    const auto words = split(line, ' ');
    if (words.size() != 2) return completions;
    for (const std::string_view option : options) {
        if (!option.starts_with(words[1])) continue;
        completions.push_back({.command = this,
                               .text = fmt::format("{} {}", words[0], option),
                               .label = fmt::format("{} <{}>", words[0], pattern),
                               .hint = fmt::format("<{}>", pattern)});
    }
    return completions;
}

std::shared_ptr<Command> make_command(int workspace_mask, std::vector<std::string> names,
                                      FunctionCommand::Callback callback) {
    return std::make_shared<FunctionCommand>(workspace_mask, std::move(names), std::move(callback));
}

FunctionCommand::Callback always_ok(std::function<void(Application&)> action) {
    return [run = std::move(action)](const std::string&, Application& application) {
        run(application);
        return CommandResult{};
    };
}

int count_command_arguments(std::string_view line) { return static_cast<int>(split(line, ' ').size()) - 1; }

std::string get_command_argument(std::string_view line, int index) {
    const auto words = split(line, ' ');
    const auto count = static_cast<int>(words.size());
    const int word = index >= 0 ? index + 1 : count + index;
    if (word >= count) throw std::out_of_range("requesting argument out of range");
    if (word <= 0) throw std::out_of_range("requesting command name instead of argument");
    return std::string{words[static_cast<std::size_t>(word)]};
}

}  // namespace quillfaren
