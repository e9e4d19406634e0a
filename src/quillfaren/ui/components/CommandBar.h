#pragma once

#include <string>
#include <vector>

#include "kiv/Popup.h"
#include "quillfaren/actions/Command.h"

namespace kiv {
class Label;
class Scroller;
class TextField;
}  // namespace kiv

namespace quillfaren::ui::components {

/// The popup of the command line: one field, and below it the completions or a command's answer. It keeps its size
/// while the user types, and grows for a long answer.
class CommandBar final : public kiv::Popup {
public:
    CommandBar();

    void layout(kiv::DrawContext& context, kiv::LayoutPass pass) override;

    /// Replaces the typed text by `line`, and puts the text cursor behind it.
    void set_input(const std::string& line);
    void set_completions(const std::vector<Command::Completion>& completions);
    void set_answer(const CommandResult& result);

    kiv::TextField* const input;
    kiv::Scroller* const scroller;
    kiv::Label* const output;

private:
    void set_output_text(std::string text, bool is_error);

    bool shows_answer_ = false;
};

}  // namespace quillfaren::ui::components
