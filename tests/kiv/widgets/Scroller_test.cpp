#include "kiv/widgets/Scroller.h"

#include <gtest/gtest.h>

#include "kiv/widgets/Fill.h"
#include "kiv/widgets/PopoverSplitPane.h"
#include "tests/kiv/TestInterface.h"

namespace kiv {
namespace {

/// A window of 100 × 100 at (10, 10) on content of 100 × 433, so 333 are out of sight.
class ScrollerTest : public testing::Test {
protected:
    ScrollerTest() {
        scroller.on_scroll = [this] { ++reports; };
        auto* const content = scroller.add<Fill>(Vector2f{50, 433});
        content->listeners.emplace_back([this](const Event& event) {
            if (event.sdl != nullptr && event.sdl->type == SDL_EVENT_MOUSE_BUTTON_DOWN) pressed_at = event.position;
            return false;
        });
        ui.gui.request_relayout();
        ui.frame();
    }

    float offset() const { return scroller.get_content_offset().y; }

    bool wheel(float notches) {
        ui.move({50, 50});
        SDL_Event event{};
        event.type = SDL_EVENT_MOUSE_WHEEL;
        event.wheel.y = notches;
        return ui.gui.handle_event(event);
    }

    TestInterface ui;
    Scroller& scroller = *ui.place<Scroller>({{10, 10}, {110, 110}}, ScrollMode::none, ScrollMode::fill);
    int reports = 0;
    Vector2f pressed_at;
};

TEST_F(ScrollerTest, follows_wheel_bar_and_middle_button) {
    const struct {
        const char* name;
        std::function<void()> action;
        float offset;
    } steps[] = {
        {"a notch down", [&] { wheel(-1); }, -10},
        {"faster wheel",
         [&] {
             ui.gui.settings.wheel_factors[0] = 2;
             wheel(-1);
         },
         -30},
        {"past the start", [&] { wheel(100); }, 0},
        // The thumb's length is 20 plus 100 / 433 of the other 80.
        {"the thumb's middle jumps to the bar's middle",
         [&] {
             ui.press({108, 60});
         },
         -167},
        {"and follows out of the scroller",
         [&] {
             ui.move({300, 290});
         },
         -333},
        {"until the release",
         [&] {
             ui.release({300, 290});
             ui.move({108, 20});
         },
         -333},
        {"the middle button pulls the content",
         [&] {
             ui.press({50, 50}, SDL_BUTTON_MIDDLE);
             ui.move({50, 150});
         },
         -233},
        {"until a release that the window missed",
         [&] {
             ui.lose_buttons();
             ui.move({50, 50});
         },
         -233},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(step.name);
        const int reports_before = reports;
        const float offset_before = offset();
        step.action();
        EXPECT_EQ(offset(), step.offset);
        EXPECT_EQ(reports > reports_before, offset() != offset_before);
    }
    ui.press({50, 50});
    EXPECT_EQ(pressed_at, (Vector2f{40, 40 + 233}));
}

TEST_F(ScrollerTest, content_may_go_during_a_drag) {
    ui.press({108, 60});
    scroller.clear();
    ui.move({108, 90});
    ui.release({108, 90});
    EXPECT_EQ(ui.gui.captured(), nullptr);
    EXPECT_EQ(offset(), 0);
}

TEST_F(ScrollerTest, shows_a_rectangle_with_the_least_scrolling) {
    const struct {
        const char* name;
        float top;
        float bottom;
        float offset;
        bool moves = true;
    } cases[] = {
        {"below", 150, 200, -100},
        {"in sight", 110, 190, -100, false},
        {"above", 50, 60, -50},
        {"too large", 200, 400, -200},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(scroller.scroll_to_make_visible({{0, c.top}, {10, c.bottom}}, 0), c.moves);
        EXPECT_EQ(offset(), c.offset);
    }
}

TEST_F(ScrollerTest, keeps_what_is_in_sight_when_the_content_grows) {
    scroller.keep_offset = true;
    scroller.scroll_by({0, 100});
    scroller.content()->min_size.y = 0;
    scroller.children.clear();
    scroller.add<Fill>(Vector2f{50, 1000});
    ui.gui.request_relayout();
    ui.frame();
    EXPECT_EQ(offset(), -100);
}

/// 400 × 300 with a side panel of at least 50 and at most 250. The handle is 15 wide, the splitter 5.
class SplitPaneTest : public testing::Test {
protected:
    explicit SplitPaneTest() {
        pane.set_first(std::make_unique<Fill>(Vector2f{50, 50}))->max_size.x = 250;
        pane.set_second(std::make_unique<Fill>(Vector2f{100, 50}));
        ui.frame();
    }

    void drag(float from, float to) {
        ui.press({from, 100});
        ui.move({to, 100});
        ui.frame();
    }

    TestInterface ui;
    PopoverSplitPane& pane = *ui.place<PopoverSplitPane>({{0, 0}, {400, 300}});
};

TEST_F(SplitPaneTest, splitter_follows_the_mouse_within_the_limits) {
    const auto side_width = [&] { return pane.side_panel().size.x; };
    EXPECT_EQ(side_width(), 200);
    drag(217, 187);
    EXPECT_EQ(side_width(), 170);
    ui.move({1, 100});
    ui.frame();
    EXPECT_EQ(side_width(), 50);
    ui.move({390, 100});
    ui.frame();
    EXPECT_EQ(side_width(), 250);
    EXPECT_EQ(pane.main_pane().size.x, 400 - 15 - 250 - 5);
    ui.release({390, 100});
    ui.move({187, 100});
    ui.frame();
    EXPECT_EQ(side_width(), 250);

    // The same from the other side.
    pane.set_side_panel(PopoverSplitPane::Pane::second);
    pane.set_split_size(120);
    ui.frame();
    drag(400 - 15 - 120 - 2, 233);
    EXPECT_EQ(side_width(), 150);
}

TEST_F(SplitPaneTest, collapsed_panel_pops_over_while_the_mouse_is_there) {
    int reports = 0;
    pane.on_change = [&] { ++reports; };
    const auto shown = [&] {
        ui.frame();
        return pane.side_panel().flags.visible;
    };
    ui.click({7, 150});
    EXPECT_TRUE(pane.collapsed());
    EXPECT_TRUE(shown());
    EXPECT_EQ(pane.main_pane().size.x, 385);
    EXPECT_EQ(pane.find_component_at({100, 100}), &pane.side_panel());

    ui.move({300, 100});
    EXPECT_FALSE(shown());
    EXPECT_EQ(pane.find_component_at({100, 100}), &pane.main_pane());
    ui.move({7, 100});
    EXPECT_TRUE(shown());
    ui.click({7, 150});
    EXPECT_FALSE(pane.collapsed());
    EXPECT_TRUE(shown());
    EXPECT_EQ(reports, 4);
}

}  // namespace
}  // namespace kiv
