#include "kiv/text/TextLayout.h"

#include <gmock/gmock.h>

#include "tests/kiv/TestInterface.h"

namespace kiv {
namespace {

struct TextLayoutTest : testing::Test {
    TextLayoutTest() {
        ui.frame();
        layout.font = ui.context.font_default;
        layout.font_size = 16;  // Lines 19 high, blanks 5 wide.
        layout.alignment = {vg::HorizontalAlign::Left, vg::VerticalAlign::Top};
    }

    void lay_out(const std::string& text, float width, float height = 200) {
        layout.set_text(text);
        layout.layout(ui.context, LPASS_FIT_WIDTH);
        layout.width = width;
        layout.layout(ui.context, LPASS_WRAP_TEXT);
        layout.height = height;
        layout.layout(ui.context, LPASS_POS);
    }

    std::vector<int> lines() const {
        std::vector<int> result;
        for (const TextLayout::Run& run : layout.runs()) result.push_back(run.line);
        return result;
    }

    TestInterface ui;
    TextLayout layout;
    float letter = ui.context.measure_text(vg::FontHandle{0}, 16, "x");
};

TEST_F(TextLayoutTest, breaks_a_word_that_is_too_long_for_any_line) {
    for (const std::string& word :
         {"/photos/" + std::string(200, 'x') + ".nef", std::string(25, 'x') + "ééééééééééééé"}) {
        lay_out(word, 30 * letter);
        std::size_t bytes = 0;
        for (const TextLayout::Run& run : layout.runs()) {
            EXPECT_LE(run.x + run.width, layout.width);
            bytes += run.length;
        }
        EXPECT_EQ(bytes, word.size());
    }
}

TEST_F(TextLayoutTest, elides_the_words_that_do_not_fit) {
    layout.elide = true;
    for (const auto& [letters, words] : {std::pair{20.0F, 3U}, {9.0F, 2U}, {6.0F, 1U}, {0.0F, 0U}}) {
        lay_out("aaa bbb\nccc", letters * letter);
        EXPECT_EQ(layout.shown_run_count(), words) << letters;
        EXPECT_THAT(lines(), testing::Each(0));
    }
}

TEST_F(TextLayoutTest, wraps_at_blanks_and_line_feeds) {
    const struct {
        const char* name;
        std::string text;
        float width;
        std::vector<int> lines;
    } cases[] = {
        {"fits", "xx xx", 1000, {0, 0}},
        {"wraps", "xx xx xx", 5 * letter + 5, {0, 0, 1}},
        {"one long word", "xxxxxxxxxx", 10, {0}},
        {"line feeds", "a\n\nb c\n", 1000, {0, 2, 2}},
        {"icon between words", "a " + icon_text("lclick") + " b", 1000, {0, 0, 0}},
        {"leading blank", " a", 1000, {0, 0}},
        {"nothing", "", 1000, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        lay_out(c.text, c.width);
        EXPECT_EQ(lines(), c.lines);
    }
}

TEST_F(TextLayoutTest, takes_any_bytes) {
    for (const std::string text :
         {"cut \xF0\x9F\x98", "\x80\x80 a", "\xC3", "\x03", "\x03name", "a\x03\x02\x02", "\xFF\n\xFE"}) {
        lay_out(text, 50);
        EXPECT_FALSE(layout.runs().empty());
        layout.draw(ui.context, {0, 0}, 0xFFFFFFFF);
    }
}

TEST_F(TextLayoutTest, unknown_icons_show_as_text) {
    lay_out(icon_text("nonsense"), 100);
    for (int frame = 0; frame < 2; ++frame) layout.draw(ui.context, {0, 0}, 0xFFFFFFFF);
    EXPECT_THAT(ui.context.texts().describe(), testing::HasSubstr("nonsense"));
}

TEST_F(TextLayoutTest, aligns_within_its_box) {
    layout.alignment = {vg::HorizontalAlign::Right, vg::VerticalAlign::Bottom};
    lay_out("x", 100, 100);
    EXPECT_FLOAT_EQ(layout.runs()[0].x, 100 - letter);
    EXPECT_EQ(layout.runs()[0].y, 81 + 14);

    layout.justify = true;
    lay_out("x x x x", 3 * letter + 20);
    EXPECT_FLOAT_EQ(layout.runs()[2].x, 2 * letter + 20);  // Ends at the right edge.
    EXPECT_FLOAT_EQ(layout.runs()[3].x, 2 * letter + 20);  // The last line is not stretched.
}

TEST_F(TextLayoutTest, measures_again_when_the_size_changes) {
    lay_out("xxxx", 1000);
    const float width = layout.natural_width();
    layout.font_size = 32;
    layout.layout(ui.context, LPASS_FIT_WIDTH);
    EXPECT_NEAR(layout.natural_width(), 2 * width, 2);
}

TEST(icons, names_and_widths) {
    const struct {
        const char* name;
        IconFamily family;
        float width;
    } cases[] = {
        {"lclick", IconFamily::mouse, 16},     {"move ver", IconFamily::move, 16},
        {"star-f", IconFamily::star, 16},      {"filter-slashed", IconFamily::filter, 16},
        {"key-up(Ctrl)", IconFamily::key, 33}, {"key-down(A)", IconFamily::key, 16},
        {"key-up(ä)", IconFamily::key, 16},    {"key-up(", IconFamily::key, 16},
        {"filters", IconFamily::none, 16},     {"", IconFamily::none, 16},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        vg::CommandList list;
        EXPECT_EQ(draw_named_icon(list, {.center = {8, 8}, .size = {16, 16}}, c.name), c.family);
        EXPECT_EQ(list.empty(), c.family == IconFamily::none);
        EXPECT_EQ(measure_named_icon(c.name, IconFamily::unresolved, 16), c.width);
    }
}

}  // namespace
}  // namespace kiv
