#include "quillfaren/ui/components/CommandBar.h"

#include <algorithm>
#include <cmath>

#include "kiv/Gui.h"
#include "kiv/layout/GridLayout.h"
#include "kiv/widgets/Label.h"
#include "kiv/widgets/Scroller.h"
#include "kiv/widgets/TextField.h"

namespace quillfaren::ui::components {

CommandBar::CommandBar()
    : input(add<kiv::TextField>()), scroller(add<kiv::Scroller>()), output(scroller->add<kiv::Label>()) {
    debug_name = "CommandBar";
    anchor_point = {50, 50};
    keeps_keys = true;
    flags.alt_background = true;
    layout_strategy = kiv::make_grid_layout({.cols = 1,
                                             .rows = 2,
                                             .padding = {10, 10, 10, 10},
                                             .spacing = {6, 10},
                                             .flexible_x = true,
                                             .flexible_y = true,
                                             .row_weights = {0, 1}});
    input->flags.text_size = 3;
    input->hint_after_text = true;
    output->wrap = true;
    output->alignment.vertical = vg::VerticalAlign::Top;
}

void CommandBar::layout(kiv::DrawContext& context, kiv::LayoutPass pass) {
    if (pass == kiv::LPASS_FIT_WIDTH) {
        // The root gets its size only in later passes.
        const kiv::Vector2f window = gui()->root()->size_request;
        const auto share = [](float extent, float part, float least) {
            return std::clamp(std::round(part * extent), least, 800.0F);
        };
        min_size = {share(window.x, 0.3F, 400), share(window.y, 0.3F, 300)};
        max_size = shows_answer_ ? kiv::Vector2f{800, share(window.y, 0.6F, 300)} : min_size;
    }
    Popup::layout(context, pass);
}

void CommandBar::set_input(const std::string& line) {
    input->set_text(line);
    input->set_cursor(static_cast<int>(line.size()));
}

void CommandBar::set_completions(const std::vector<Command::Completion>& completions) {
    std::string text;
    for (const Command::Completion& completion : completions) text += completion.text + '\n';
    shows_answer_ = false;
    set_output_text(std::move(text), false);
}

void CommandBar::set_answer(const CommandResult& result) {
    shows_answer_ = true;
    set_output_text(result.message, result.error);
}

void CommandBar::set_output_text(std::string text, bool is_error) {
    input->flags.error = output->flags.error = is_error;
    scroller->target = scroller->scroll = {};
    output->set_text(std::move(text));
}

}  // namespace quillfaren::ui::components
