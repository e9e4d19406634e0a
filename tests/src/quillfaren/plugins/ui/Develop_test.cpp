/*
 * Drives the Develop workspace through its real sliders and canvas, and checks both what reaches
 * each photo's settings and what gets drawn. The fixture enters Develop before each test and
 * leaves it afterwards. Tests hand an edit to the workspace, move sliders by calling their
 * callbacks, then pump the program with `run_until` or `show_frame` until the result can be seen.
 * Several tests act before a photo has finished loading, so the order of calls and waits is part
 * of what they check.
 */
#include "quillfaren/plugins/ui/Develop.h"

#include <gmock/gmock.h>

#include "kiv/widgets/Slider.h"
#include "quillfaren/EventBus.h"
#include "quillfaren/ui/MainWindow.h"
#include "quillfaren/ui/components/AdjustmentsPanel.h"
#include "quillfaren/ui/components/PhotoCanvas.h"
#include "quillfaren/ui/workspaces/DevelopWorkspace.h"
#include "tests/src/quillfaren/PhotoFixture.h"
#include "vantrel/EngineFrame.h"
#include "vantrel/adjustments/AdjustmentsModel.h"
#include "vantrel/gpu/Texture.h"

namespace quillfaren::plugins::ui {
namespace {

using testing::HasSubstr;

class DevelopTest : public PhotoFixture {
protected:
    void SetUp() override {
        window.switch_to_develop();
        show_frame();
    }
    void TearDown() override {
        workspace.set_edit(nullptr);
        window.switch_to_grid();
    }

    // The assertion inside ends only this helper, so after a timeout the calling test still runs
    // on.
    void develop(const std::shared_ptr<quillfaren::photo::Edit>& edit) {
        workspace.set_edit(edit);
        ASSERT_TRUE(run_until([&] { return workspace.canvas->image().state == kiv::ImageSpec::State::Ready; }));
    }
    void drag_to(kiv::Slider& slider, float value) {
        slider.value = value;
        slider.on_change(false, value);
    }

    // These references are bound in declaration order, each from the one before, while the fixture
    // is constructed. The application must therefore exist before `SetUp` runs.
    quillfaren::ui::MainWindow& window = application->main_window();
    quillfaren::ui::workspaces::DevelopWorkspace& workspace = window.develop_workspace();
    quillfaren::ui::components::AdjustmentsPanel& panel = *workspace.adjustments_panel;
};

TEST_F(DevelopTest, controls_change_only_the_photo_that_they_show) {
    const auto first = open_photo("first.dng")->first_edit();
    const auto second = open_photo("second.dng")->first_edit();
    second->adjustments->base_exposure.set(-1);
    develop(first);
    drag_to(*panel.exposure_slider, 2);

    workspace.set_edit(second);
    // Moved before the wait for installation, so this change must reach the second photo and
    // survive its loading.
    drag_to(*panel.contrast_slider, 1);
    ASSERT_TRUE(run_until([&] { return workspace.is_installed(); }));
    EXPECT_EQ(panel.exposure_slider->value, -1);
    EXPECT_EQ(panel.contrast_slider->value, 1);
    drag_to(*panel.saturation_slider, 0.5F);

    const auto settings = [](const quillfaren::photo::Edit& edit) {
        const auto& model = *edit.adjustments;
        return std::array{model.base_exposure.value, model.contrast.value, model.saturation.value};
    };
    EXPECT_EQ(settings(*first), (std::array{2.0F, 0.0F, 0.0F}));
    EXPECT_EQ(settings(*second), (std::array{-1.0F, 1.0F, 0.5F}));
}

TEST_F(DevelopTest, the_picture_becomes_clean_by_itself_and_then_rests) {
    const auto edit = open_photo("noisy.dng")->first_edit();
    // Otherwise Develop would draw a second picture, with the highlight field.
    edit->adjustments->hlrec_segment_based.set(0);
    develop(edit);
    const auto shown = [&] {
        const auto texture = edit->intent_slot(quillfaren::photo::Intent::DEVELOP).texture.get();
        // Each texel takes 8 bytes, so the buffer must change with the texture's format.
        std::vector<std::byte> texels(static_cast<std::size_t>(texture->width() * texture->height() * 8));
        texture->download(texels);
        return texels;
    };
    const auto noisy = shown();
    drag_to(*panel.noise_amplitude_slider, 0.16F);
    // Waits for different pixels first, or the count below could rest before the new picture
    // arrives.
    ASSERT_TRUE(run_until([&] { return shown() != noisy; }));
    int last_count = 0, resting_frames = 0;
    EXPECT_TRUE(run_until([&] {
        // `exchange` stores the current count and returns the previous one. Counts of 3, 3, 4, 4
        // give 0, 1, 0, 1 resting passes; 21 in a row end the wait.
        resting_frames = std::exchange(last_count, pictures->count) == pictures->count ? resting_frames + 1 : 0;
        return resting_frames > 20;
    }));
}

TEST_F(DevelopTest, a_photo_that_cannot_be_read_says_so_and_harms_nothing) {
    const auto good = open_photo("good.dng")->first_edit();
    const auto damaged = open_photo("damaged.dng")->first_edit();
    // Cut short only after opening, so the edit exists and the failure comes when Develop loads
    // it.
    std::filesystem::resize_file(damaged->photo()->path, 20'000);
    develop(good);
    workspace.set_edit(damaged);
    ASSERT_TRUE(run_until([&] { return !workspace.canvas->image().message.empty(); }));
    EXPECT_THAT(workspace.canvas->image().message, HasSubstr("damaged.dng can't be shown."));
    EXPECT_FALSE(workspace.canvas->loading);

    drag_to(*panel.exposure_slider, 2);
    EXPECT_EQ(good->adjustments->base_exposure.value, 0);
    // The good photo must still reach the ready state after the failure.
    develop(good);
}

TEST_F(DevelopTest, fast_changes_start_few_renders_and_end_on_the_last_one) {
    const auto edit = open_photo("dragged.dng")->first_edit();
    develop(edit);
    pictures->count = 0;
    constexpr int moves = 100;
    for (int i = 1; i <= moves; ++i) {
        drag_to(*panel.exposure_slider, 0.01F * static_cast<float>(i));
        // Shows 5 frames during 100 moves, so most moves have no frame of their own.
        if (i % 20 == 0) show_frame();
    }
    const auto drawn_exposure = [&] { return workspace.prepare_handle.view().adjustments->base_exposure.value; };
    EXPECT_TRUE(run_until([&] { return drawn_exposure() == panel.exposure_slider->value; }));
    EXPECT_LE(pictures->count, 10);
}

TEST_F(DevelopTest, only_the_last_photo_asked_for_is_installed) {
    const auto skipped = open_photo("skipped.dng")->first_edit();
    const auto wanted = open_photo("wanted.dng")->first_edit();
    workspace.set_edit(skipped);
    workspace.set_edit(wanted);
    // Checked before another frame runs: replacing a photo must drop its loading priority at once.
    EXPECT_EQ(skipped->current_priority(), quillfaren::photo::LoadPriorities::unset_priority);
    ASSERT_TRUE(run_until([&] { return workspace.is_installed(); }));
    EXPECT_EQ(workspace.edit(), wanted);
    EXPECT_EQ(workspace.canvas->gedit.linear_gradients, &wanted->adjustments->linear_gradients);

    workspace.set_edit(skipped);
    workspace.set_edit(nullptr);
    // An absence can't be waited for, so 50 frames give a late load the chance to install itself
    // wrongly.
    for (int i = 0; i < 50; ++i) show_frame();
    EXPECT_FALSE(workspace.is_installed());
}

}  // namespace
}  // namespace quillfaren::plugins::ui
