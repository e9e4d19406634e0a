#include "quillfaren/plugins/ui/UsageHint.h"

#include <algorithm>
#include <cmath>

#include "kiv/layout/GridLayout.h"
#include "kiv/text/icons.h"
#include "kiv/widgets/Label.h"
#include "kiv/widgets/Scroller.h"
#include "kiv/widgets/Slider.h"
#include "quillfaren/Application.h"
#include "quillfaren/ui/MainWindow.h"
#include "quillfaren/ui/components/AdjustmentsPanel.h"
#include "quillfaren/ui/workspaces/DevelopWorkspace.h"

namespace quillfaren::plugins::ui {
namespace {

using kiv::Rectangle;
using kiv::Vector2f;

Rectangle grown(const Rectangle& rectangle, float margin) {
    return {rectangle.min - Vector2f{margin, margin}, rectangle.max + Vector2f{margin, margin}};
}

void add_rectangle(vg::CommandList& list, const Rectangle& rectangle) {
    list.rect(rectangle.min.x, rectangle.min.y, rectangle.width(), rectangle.height());
}

/// Adds to the path an arrow on the line between the two centres, if there is room for one between the edges.
void draw_hint_arrow(vg::CommandList& list, const Rectangle& from, const Rectangle& to) {
    constexpr float head_length = 10;
    constexpr float head_half_width = 8;
    if (!from.intersection(to).empty()) return;
    const Vector2f way = to.center() - from.center();
    const float length = std::hypot(way.x, way.y);
    const Vector2f direction = way / length;
    const auto to_edge = [&](const Rectangle& box) {
        return std::min(box.width() / std::abs(direction.x), box.height() / std::abs(direction.y)) / 2;
    };
    const float start = to_edge(from) + 5;
    const float end = length - to_edge(to) - 25;
    if (end - start < head_length) return;

    const Vector2f tail = from.center() + direction * start;
    const Vector2f tip = from.center() + direction * end;
    const Vector2f head = tip - direction * head_length;
    const Vector2f side = Vector2f{direction.y, -direction.x} * head_half_width;
    list.move_to(tail.x, tail.y);
    list.line_to(tip.x, tip.y);
    list.move_to(head.x + side.x, head.y + side.y);
    list.line_to(tip.x, tip.y);
    list.line_to(head.x - side.x, head.y - side.y);
}

auto next_stage(const CyclingHintText& cycle, std::uint64_t time_ms) {
    return std::ranges::upper_bound(cycle.stages, time_ms % cycle.period_ms, {}, &CyclingHintText::Stage::start_ms);
}

}  // namespace

const std::string& CyclingHintText::text_at(std::uint64_t time_ms) const {
    return std::prev(next_stage(*this, time_ms))->text;
}

std::uint64_t CyclingHintText::next_change_after(std::uint64_t time_ms) const {
    const auto next = next_stage(*this, time_ms);
    return time_ms - time_ms % period_ms + (next == stages.end() ? period_ms : next->start_ms);
}

BlinkingKeyGlyph::BlinkingKeyGlyph(const std::string& glyph, Press press)
    : CyclingHintText{press == Press::hold ? 2000U : 1000U,
                      {{0, kiv::icon_text("key-up(" + glyph + ")")},
                       {press == Press::hold ? 200U : 800U, kiv::icon_text("key-down(" + glyph + ")")}}} {}

kiv::Label* UsageHint::make_hint_label(kiv::Container& page) {
    auto* const box = page.add<kiv::Container>();
    box->flags.rounding = 3;
    box->layout_strategy = kiv::make_grid_layout({.flexible_x = true});
    caption_label = box->add<kiv::Label>(caption.text_at(0));
    caption_label->flags.text_size = 5;
    caption_label->alignment = kiv::Alignment::centered();
    return caption_label;
}

kiv::Label* add_hint_text(kiv::Container& page, std::string text) {
    auto* const label = page.add<kiv::Label>(std::move(text));
    label->wrap = true;
    return label;
}

void stack_hint_page(kiv::Container& page, float gap) {
    page.layout_strategy = kiv::make_grid_layout(
        {.rows = static_cast<int>(page.children.size()), .spacing = {0, gap}, .flexible_x = true});
}

kiv::Slider* dragged_adjustment_slider(Application& application) {
    quillfaren::ui::MainWindow& window = application.main_window();
    auto* const slider = dynamic_cast<kiv::Slider*>(window.gui().captured());
    const bool counts =
        slider != nullptr && slider->dragging() && slider->is_inside(*window.develop_workspace().adjustments_panel);
    return counts ? slider : nullptr;
}

void reveal_adjustment(Application& application, const kiv::Component& control) {
    quillfaren::ui::MainWindow& window = application.main_window();
    window.develop_workspace().set_adjustments_panel_visible(true);
    // The workspace may never have been laid out.
    window.gui().request_relayout();
    window.gui().post_layout.emplace_back([&control, &panel = *window.develop_workspace().adjustments_panel] {
        const Vector2f corner = control.position_relative_to(panel);
        static_cast<kiv::Scroller*>(panel.parent)
            ->scroll_to_make_visible(grown({corner, corner + control.size}, 25), 0.5F);
    });
}

std::optional<Rectangle> place_in_sight(const kiv::Component& widget) {
    const kiv::Gui* const gui = widget.gui();
    if (gui == nullptr) return std::nullopt;
    const Rectangle place = Rectangle{{}, widget.size}.moved_by(widget.absolute_position());
    return gui->root()->find_component_at(place.center()) == &widget ? std::optional(place) : std::nullopt;
}

bool draw_hint_highlight(Application& application, const kiv::Popup& popup, std::optional<Rectangle> target) {
    kiv::DrawContext& context = application.main_window().draw_context();
    const Rectangle window{{}, application.main_window().gui().root()->size};
    if (target && popup.contains(target->center())) target.reset();
    if (target) target = grown(*target, 10).intersection(window);

    vg::CommandList& below_popups = context.layers.front().lists.back();
    below_popups.begin_path();
    add_rectangle(below_popups, window);
    if (target) add_rectangle(below_popups, *target);
    below_popups.fill(context.theme->shadow, {.shape = vg::Shape::EvenOdd, .anti_aliased = false});
    if (!target) return false;

    vg::CommandList& list = context.overlays();
    list.begin_path();
    draw_hint_arrow(list, {popup.position, popup.position + popup.size}, *target);
    add_rectangle(list, *target);
    list.stroke(context.theme->accent, {.width = 4});
    return true;
}

}  // namespace quillfaren::plugins::ui
