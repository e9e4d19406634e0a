#include "kiv/text/TextLayout.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <utility>

#include "kiv/DrawContext.h"
#include "vantrel/common/utf8.h"

namespace kiv {

namespace {

constexpr std::string_view word_ends = " \t\n\x03";
constexpr std::string_view blanks = " \t\n";
constexpr std::string_view ellipsis = "…";

/// The bytes of a word that always stay on one line. A long word may be broken, best behind a separator.
std::size_t unbroken_length(std::string_view word) {
    constexpr std::size_t most_bytes = 24;
    if (word.size() <= most_bytes) return word.size();
    const std::string_view start = vantrel::utf8::truncate(word, most_bytes);
    const std::size_t separator = start.find_last_of("/_-");
    return separator == std::string_view::npos ? start.size() : separator + 1;
}

void report_invalid_bytes(std::string_view word) {
    for (std::size_t offset = 0; offset < word.size();) {
        const vantrel::utf8::Decoded character = vantrel::utf8::decode(word, offset);
        if (character.code_point == 0xFFFD && character.length == 1) {
            std::printf("Invalid UTF-8 byte: %02x\n", static_cast<unsigned char>(word[offset]));
        }
        offset += character.length;
    }
}

}  // namespace

void TextLayout::set_text(std::string text) {
    text_ = std::move(text);
    runs_.clear();
    measured_size_ = 0;
}

float TextLayout::icon_height() const { return icon_size > 0 ? icon_size : std::ceil(font_size); }

float TextLayout::line_advance() const { return std::round((1 + line_spacing) * font_size); }

float TextLayout::baseline() const { return std::round(0.9F * font_size); }

void TextLayout::layout(const DrawContext& context, LayoutPass pass) {
    if (pass == LPASS_FIT_WIDTH) {
        if (measured_size_ != font_size || measured_font_ != font) layout_runs(context);
        width = natural_width_;
        height = natural_height_;
    }
    if (pass == LPASS_WRAP_TEXT) elide ? cut_to_one_line(context) : wrap();
    if (pass == LPASS_POS) align();
}

TextLayout::Run TextLayout::next_run(const DrawContext& context, std::size_t offset) const {
    const std::string_view text = text_;
    Run run;
    std::size_t end = 0;
    if (text[offset] == icon_begin) {
        run.icon = IconFamily::unresolved;
        run.offset = offset + 1;
        const std::size_t name_end = std::min(text.find(icon_end, run.offset + 1), text.size());
        run.length = name_end - std::min(run.offset, name_end);
        end = std::min(name_end + 1, text.size());
        run.width = measure_named_icon(text_of(run), run.icon, icon_height()) + 0.75F * space_;
    } else {
        const std::size_t word_end = std::min(text.find_first_of(word_ends, offset), text.size());
        end = offset + unbroken_length(text.substr(offset, word_end - offset));
        run.offset = offset;
        run.length = end - offset;
        report_invalid_bytes(text_of(run));
        run.width = context.measure_text(font, font_size, text_of(run));
    }
    run.trailing_offset = end;
    run.trailing = std::min(text.find_first_not_of(blanks, end), text.size()) - end;
    return run;
}

float TextLayout::layout_runs(const DrawContext& context) {
    measured_font_ = font;
    measured_size_ = font_size;
    // Whole units keep the words sharp.
    space_ = space_width > 0 ? space_width : std::ceil(context.measure_text(font, font_size, " "));
    runs_.clear();
    widest_run_ = 0;
    float x = 0;
    float widest_line = 0;
    int line = 0;
    for (std::size_t offset = 0; offset < text_.size();) {
        Run run = next_run(context, offset);
        run.x = x;
        run.line = line;
        run.y = static_cast<float>(line) * line_advance() + baseline();
        widest_run_ = std::max(widest_run_, run.width);
        x += run.width;
        for (const char blank : trailing_of(run)) {
            if (blank == ' ') x += space_;
            if (blank == '\n') {
                widest_line = std::max(widest_line, x);
                ++line;
                x = 0;
            }
        }
        offset = run.trailing_offset + run.trailing;
        runs_.push_back(run);
    }
    natural_width_ = std::ceil(std::max(widest_line, x));
    natural_height_ = std::ceil(line_advance() * static_cast<float>(line + 1));
    return natural_height_;
}

void TextLayout::cut_to_one_line(const DrawContext& context) {
    float x = 0;
    for (Run& run : runs_) {
        run.x = x;
        run.line = 0;
        run.y = baseline();
        x += run.width + (run.trailing > 0 ? space_ : 0);
    }
    height = std::ceil(line_advance());

    shown_runs_ = all_runs;
    if (runs_.empty() || runs_.back().x + runs_.back().width <= width) return;
    const float room = width - context.measure_text(font, font_size, ellipsis);
    const auto hidden = std::ranges::find_if(runs_, [&](const Run& run) { return run.x + run.width > room; });
    shown_runs_ = static_cast<std::size_t>(hidden - runs_.begin());
}

void TextLayout::wrap() {
    shown_runs_ = all_runs;
    const float tab = 8 * space_;
    float x = 0;
    int line = 0;
    for (Run& run : runs_) {
        if (x > 0 && x + run.width > width) {
            x = 0;
            ++line;
        }
        run.x = x;
        run.line = line;
        run.y = static_cast<float>(line) * line_advance() + baseline();
        x += run.width;
        for (const char blank : trailing_of(run)) {
            if (blank == ' ') x += space_;
            if (blank == '\t') x = std::ceil((x + space_) / tab) * tab;
            if (blank == '\n') {
                x = 0;
                ++line;
            }
        }
    }
    height = std::ceil(line_advance() * static_cast<float>(line + 1));
}

void TextLayout::align() {
    if (runs_.empty()) return;
    const float slack = height - static_cast<float>(runs_.back().line + 1) * line_advance();
    float down = 0;
    if (alignment.vertical == vg::VerticalAlign::Middle) down = std::round(slack / 2);
    if (alignment.vertical == vg::VerticalAlign::Bottom) down = std::round(slack);
    for (Run& run : runs_) run.y += down;

    for (std::size_t begin = 0; begin < runs_.size();) {
        std::size_t end = begin + 1;
        while (end < runs_.size() && runs_[end].line == runs_[begin].line) ++end;
        align_line(std::span(runs_).subspan(begin, end - begin), end == runs_.size());
        begin = end;
    }
}

void TextLayout::align_line(std::span<Run> line, bool is_last) const {
    // A line that is cut short starts at the left edge.
    if (shown_runs_ != all_runs) return;
    const float free = width - (line.back().x + line.back().width - line.front().x);
    const bool was_wrapped = !is_last && trailing_of(line.back()).find('\n') == std::string_view::npos;
    if (justify && was_wrapped && line.size() > 1) {
        const float gap = free / static_cast<float>(line.size() - 1);
        for (std::size_t i = 0; i < line.size(); ++i) line[i].x += static_cast<float>(i) * gap;
        return;
    }
    float right = 0;
    if (alignment.horizontal == vg::HorizontalAlign::Center) right = std::round(free / 2);
    if (alignment.horizontal == vg::HorizontalAlign::Right) right = free;
    for (Run& run : line) run.x += right;
}

void TextLayout::draw(DrawContext& context, Vector2f origin, vg::Color color, float blur,
                      const std::optional<IconColors>& icon_colors) {
    const Theme& theme = *context.theme;
    const IconColors colors = icon_colors.value_or(IconColors{theme.outline, theme.text, theme.accent});
    const vg::TextStyle style{.font = font, .size = font_size, .color = color, .blur = blur};
    const std::span shown = std::span(runs_).first(shown_run_count());
    if (!shown.empty() && shown.size() < runs_.size()) {
        const Run& last = shown.back();
        context.texts().text(style, origin.x + last.x + last.width, origin.y + last.y, ellipsis);
    }
    for (Run& run : shown) {
        const Vector2f start = origin + Vector2f{run.x, run.y};
        if (run.icon == IconFamily::none) {
            context.texts().text(style, start.x, start.y, text_of(run));
            continue;
        }
        const Icon icon{
            .center = {std::round(start.x + run.width / 2), std::round(start.y + 0.2F * font_size - icon_height() / 2)},
            .size = {run.width - space_, icon_height()},
            .stroke = colors.stroke,
            .normal = colors.normal,
            .highlight = colors.highlight,
            .font = context.font_default};
        // An unknown name is drawn as a word from now on.
        run.icon = draw_named_icon(context.texts(), icon, text_of(run), run.icon);
    }
}

}  // namespace kiv
