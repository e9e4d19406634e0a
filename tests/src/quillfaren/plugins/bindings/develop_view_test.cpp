#include <SDL3/SDL_events.h>

#include <algorithm>

#include "kiv/widgets/Label.h"
#include "quillfaren/ui/components/AdjustmentsPanel.h"
#include "quillfaren/ui/components/PhotoCanvas.h"
#include "quillfaren/ui/workspaces/DevelopWorkspace.h"
#include "quillfaren/ui/workspaces/GridWorkspace.h"
#include "tests/src/quillfaren/PhotoFixture.h"

// Keys that change how the Develop workspace shows a photo, and not the photo.

namespace quillfaren {
namespace {

class DevelopView : public PhotoFixture {
protected:
    void SetUp() override {
        window.switch_to_develop();
        show_frame();
        workspace.set_edit(open_photo("shown.dng", 1600, 1200)->first_edit());
        ASSERT_TRUE(run_until([&] { return workspace.is_installed(); }));
        show_frame();
    }
    void TearDown() override {
        workspace.set_edit(nullptr);
        window.switch_to_grid();
    }

    static void key(SDL_Keycode code, bool down, SDL_Keymod modifiers = SDL_KMOD_NONE) {
        SDL_Event event{};
        event.type = down ? SDL_EVENT_KEY_DOWN : SDL_EVENT_KEY_UP;
        event.key.key = code;
        event.key.mod = modifiers;
        event.key.down = down;
        application->event_bus().input_event(event);
    }
    void move_mouse_to(kiv::Vector2f point_in_canvas) {
        const kiv::Vector2f point = workspace.canvas->absolute_position() + point_in_canvas;
        SDL_Event event{};
        event.type = SDL_EVENT_MOUSE_MOTION;
        event.motion.x = point.x;
        event.motion.y = point.y;
        window.gui().handle_event(event);
    }

    ui::MainWindow& window = application->main_window();
    ui::workspaces::DevelopWorkspace& workspace = window.develop_workspace();
};

TEST_F(DevelopView, is_zoomed_while_z_is_held_or_locked) {
    const kiv::Vector2f middle = workspace.canvas->size / 2;
    const float fitted = workspace.view_zoom.target;
    ASSERT_LT(fitted, 1);
    move_mouse_to(middle);
    key(SDLK_Z, true);
    EXPECT_EQ(workspace.view_zoom.target, 1);
    EXPECT_EQ(workspace.view_pan_x.target, 0);
    move_mouse_to(middle + kiv::Vector2f{50, 0});
    const float pan = workspace.view_pan_x.target;
    EXPECT_GT(pan, 50) << "the photo moves by as much more as it is larger";
    key(SDLK_Z, false);
    EXPECT_EQ(workspace.view_zoom.target, fitted);

    key(SDLK_Z, true);
    key(SDLK_LSHIFT, true, SDL_KMOD_LSHIFT);
    key(SDLK_Z, false);
    move_mouse_to(middle);
    EXPECT_EQ(workspace.view_zoom.target, 1);
    EXPECT_EQ(workspace.view_pan_x.target, pan);
    key(SDLK_Z, true, SDL_KMOD_LSHIFT);
    EXPECT_EQ(workspace.view_zoom.target, fitted);
}

TEST_F(DevelopView, leaves_the_edit_out_while_escape_is_held) {
    const auto shows = [](const GroupMix& mix, float value) {
        return std::ranges::all_of(mix, [&](const auto& part) { return part.value == value; });
    };
    const GroupMix& mix = workspace.group_mix;
    key(SDLK_ESCAPE, true);
    EXPECT_TRUE(run_until([&] { return shows(mix, 0); }));
    key(SDLK_ESCAPE, false);
    EXPECT_TRUE(run_until([&] { return shows(mix, 1); }));

    workspace.adjustments_panel->style_title->flags.hovered = true;
    key(SDLK_ESCAPE, true);
    EXPECT_TRUE(run_until([&] { return mix[MixGroup::saturation].value == 0 && mix[MixGroup::contrast].value == 0; }));
    EXPECT_EQ(mix[MixGroup::exposure].value, 1);

    window.switch_to_grid();
    EXPECT_TRUE(shows(mix, 1)) << "nobody would bring the edit back";
    key(SDLK_ESCAPE, false);
    workspace.adjustments_panel->style_title->flags.hovered = false;
}

}  // namespace
}  // namespace quillfaren
