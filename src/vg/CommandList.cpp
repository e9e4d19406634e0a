#include "vg/CommandList.h"

#include <fmt/format.h>

#include <iterator>

#include "vantrel/common/assertion.h"
#include "vg/detail/commands.h"

namespace vg {

using commands::append;

void CommandList::reset() { commands_.clear(); }

void CommandList::push_state() { append(commands_, commands::PushState{}); }
void CommandList::pop_state() { append(commands_, commands::PopState{}); }
void CommandList::translate(float x, float y) { append(commands_, commands::Translate{x, y}); }
void CommandList::rotate(float radians) { append(commands_, commands::Rotate{radians}); }
void CommandList::scale(float x, float y) { append(commands_, commands::Scale{x, y}); }
void CommandList::set_alpha(float alpha) { append(commands_, commands::SetAlpha{alpha}); }
void CommandList::clip(const Rect& rect) { append(commands_, commands::Clip{rect}); }
void CommandList::reset_clip() { append(commands_, commands::ResetClip{}); }

void CommandList::begin_path() { append(commands_, commands::BeginPath{}); }
void CommandList::move_to(float x, float y) { append(commands_, commands::MoveTo{{x, y}}); }
void CommandList::line_to(float x, float y) { append(commands_, commands::LineTo{{x, y}}); }
void CommandList::cubic_to(float control1_x, float control1_y, float control2_x, float control2_y, float x, float y) {
    append(commands_, commands::CubicTo{{control1_x, control1_y}, {control2_x, control2_y}, {x, y}});
}
void CommandList::arc(float center_x, float center_y, float radius, float start_radians, float end_radians, Turn turn) {
    append(commands_, commands::Arc{{center_x, center_y}, radius, start_radians, end_radians, turn});
}
void CommandList::close_path() { append(commands_, commands::ClosePath{}); }

void CommandList::rect(float x, float y, float width, float height) {
    append(commands_, commands::AddRect{{x, y, width, height}});
}
void CommandList::rounded_rect(float x, float y, float width, float height, float radius) {
    rounded_rect(x, y, width, height, radius, radius, radius, radius);
}
void CommandList::rounded_rect(float x, float y, float width, float height, float top_left, float top_right,
                               float bottom_right, float bottom_left) {
    append(commands_, commands::AddRoundedRect{{x, y, width, height}, top_left, top_right, bottom_right, bottom_left});
}
void CommandList::circle(float center_x, float center_y, float radius) { ellipse(center_x, center_y, radius, radius); }
void CommandList::ellipse(float center_x, float center_y, float radius_x, float radius_y) {
    append(commands_, commands::AddEllipse{{center_x, center_y}, radius_x, radius_y});
}

void CommandList::fill(const Paint& paint, const FillStyle& style) { append(commands_, commands::Fill{paint, style}); }
void CommandList::stroke(const Paint& paint, const StrokeStyle& style) {
    append(commands_, commands::Stroke{paint, style});
}

void CommandList::triangles(std::span<const Point> positions, std::span<const Color> colors,
                            std::span<const std::uint16_t> indices) {
    VANTREL_ASSERT(positions.size() == colors.size(), "Every vertex has a colour.");
    VANTREL_ASSERT(indices.size() % 3 == 0, "Three indices make a triangle.");
    append(commands_, commands::Triangles{static_cast<std::uint32_t>(positions.size()),
                                          static_cast<std::uint32_t>(indices.size())});
    commands::append_bytes(commands_, positions.data(), positions.size_bytes());
    commands::append_bytes(commands_, colors.data(), colors.size_bytes());
    commands::append_bytes(commands_, indices.data(), indices.size_bytes());
}

void CommandList::text(const TextStyle& style, float x, float y, std::string_view text) {
    append(commands_, commands::Text{style, {x, y}, static_cast<std::uint32_t>(text.size())});
    commands::append_bytes(commands_, text.data(), text.size());
}

namespace {

std::string describe(const Rect& r) { return fmt::format("{:g} {:g} {:g} {:g}", r.x, r.y, r.width, r.height); }

std::string describe(const Paint& paint) {
    struct {
        std::string operator()(Color color) const { return fmt::format("0x{:08x}", color); }
        std::string operator()(const BoxGradient& g) const {
            return fmt::format("box({}, {:g}, {:g}, 0x{:08x}, 0x{:08x})", describe(g.box), g.radius, g.feather, g.inner,
                               g.outer);
        }
        std::string operator()(const RadialGradient& g) const {
            return fmt::format("radial({:g} {:g}, {:g}, {:g}, 0x{:08x}, 0x{:08x})", g.center.x, g.center.y,
                               g.inner_radius, g.outer_radius, g.inner, g.outer);
        }
        std::string operator()(const ImagePattern& p) const {
            return fmt::format("image({}, {}, 0x{:08x})", p.image.index, describe(p.area), p.tint);
        }
    } describe_one;
    return std::visit(describe_one, paint);
}

/// Writes a line for each command; the overloads print what the command holds.
struct Description {
    std::string text{};

    template <typename... Values>
    void line(fmt::format_string<Values...> format, Values&&... values) {
        fmt::format_to(std::back_inserter(text), format, std::forward<Values>(values)...);
        text += '\n';
    }

    void operator()(const commands::PushState&, commands::Payload) { line("push"); }
    void operator()(const commands::PopState&, commands::Payload) { line("pop"); }
    void operator()(const commands::Translate& c, commands::Payload) { line("translate {:g} {:g}", c.x, c.y); }
    void operator()(const commands::Rotate& c, commands::Payload) { line("rotate {:g}", c.radians); }
    void operator()(const commands::Scale& c, commands::Payload) { line("scale {:g} {:g}", c.x, c.y); }
    void operator()(const commands::SetAlpha& c, commands::Payload) { line("alpha {:g}", c.alpha); }
    void operator()(const commands::Clip& c, commands::Payload) { line("clip {}", describe(c.rect)); }
    void operator()(const commands::ResetClip&, commands::Payload) { line("reset_clip"); }
    void operator()(const commands::BeginPath&, commands::Payload) { line("path"); }
    void operator()(const commands::MoveTo& c, commands::Payload) { line("move {:g} {:g}", c.to.x, c.to.y); }
    void operator()(const commands::LineTo& c, commands::Payload) { line("line {:g} {:g}", c.to.x, c.to.y); }
    void operator()(const commands::CubicTo& c, commands::Payload) {
        line("cubic {:g} {:g} {:g} {:g} {:g} {:g}", c.control1.x, c.control1.y, c.control2.x, c.control2.y, c.to.x,
             c.to.y);
    }
    void operator()(const commands::Arc& c, commands::Payload) {
        line("arc {:g} {:g} {:g} {:g} {:g} {}", c.center.x, c.center.y, c.radius, c.start, c.end,
             c.turn == Turn::Clockwise ? "clockwise" : "counter_clockwise");
    }
    void operator()(const commands::ClosePath&, commands::Payload) { line("close"); }
    void operator()(const commands::AddRect& c, commands::Payload) { line("rect {}", describe(c.rect)); }
    void operator()(const commands::AddRoundedRect& c, commands::Payload) {
        line("rounded_rect {} {:g} {:g} {:g} {:g}", describe(c.rect), c.top_left, c.top_right, c.bottom_right,
             c.bottom_left);
    }
    void operator()(const commands::AddEllipse& c, commands::Payload) {
        line("ellipse {:g} {:g} {:g} {:g}", c.center.x, c.center.y, c.radius_x, c.radius_y);
    }
    void operator()(const commands::Fill& c, commands::Payload) { line("fill {}", describe(c.paint)); }
    void operator()(const commands::Stroke& c, commands::Payload) {
        line("stroke {} {:g}", describe(c.paint), c.style.width);
    }
    void operator()(const commands::Triangles& c, commands::Payload payload) {
        payload.take<Point>(c.vertex_count);
        payload.take<Color>(c.vertex_count);
        payload.take<std::uint16_t>(c.index_count);
        line("triangles {}", c.index_count / 3);
    }
    void operator()(const commands::Text& c, commands::Payload payload) {
        const auto bytes = payload.take<char>(c.length);
        line("text \"{}\" {:g} {:g} 0x{:08x}", std::string_view(bytes.data(), bytes.size()), c.at.x, c.at.y,
             c.style.color);
    }
};

}  // namespace

std::string CommandList::describe() const {
    Description description;
    commands::visit(commands_, description);
    return std::move(description.text);
}

}  // namespace vg
