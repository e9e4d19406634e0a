// What Develop shows and what the user's input reaches, where workspaces, photos and presets meet.

#include <gmock/gmock.h>

#include <nlohmann/json.hpp>

#include "kiv/relative_mouse.h"
#include "kiv/widgets/Button.h"
#include "kiv/widgets/Checkbox.h"
#include "kiv/widgets/Combobox.h"
#include "kiv/widgets/PieMenu.h"
#include "kiv/widgets/Rating.h"
#include "kiv/widgets/Slider.h"
#include "quillfaren/actions/edit_actions.h"
#include "quillfaren/export/Exporter.h"
#include "quillfaren/lens/LensFunDatabase.h"
#include "quillfaren/photo/Presets.h"
#include "quillfaren/plugins/photo/AutoExporter.h"
#include "quillfaren/ui/components/AdjustmentsPanel.h"
#include "quillfaren/ui/components/CreatePresetPanel.h"
#include "quillfaren/ui/components/PhotoCanvas.h"
#include "quillfaren/ui/components/Toolbar.h"
#include "tests/src/quillfaren/UserFixture.h"
#include "vantrel/common/read_json.h"

namespace quillfaren {
namespace {

namespace groups = vantrel::adjustment_groups;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr SDL_Keymod ctrl_shift = SDL_KMOD_LCTRL | SDL_KMOD_LSHIFT;

class ShownEdit : public UserFixture {
protected:
    void develop_cursor() {
        tap(SDLK_RETURN);
        ASSERT_TRUE(wait_for_picture());
        show_frame();
    }
    void choose_reset_all(const kiv::Component& below) {
        click(middle_of(below), SDL_BUTTON_RIGHT);
        show_frame();
        ASSERT_TRUE(window.popup());
        const auto& item = dynamic_cast<kiv::PieMenu&>(*window.popup()->children.front()).item(2);
        ASSERT_EQ(item.spec.label, "Reset All");
        const float angle = (item.start_angle + item.end_angle) / 2;
        click(middle_of(item) + 100.0F * kiv::Vector2f{std::cos(angle), std::sin(angle)});
    }
    static void add_preset() {
        vantrel::AdjustmentsModel preset;
        preset.contrast.set(2);
        ASSERT_TRUE(application->presets().save_preset("Strong", preset, groups::contrast));
        application->event_bus().e_presets_changed();
        show_frame();
    }
    static int shown_orientation(const photo::Edit& edit) {
        return edit.adjustments->shown_orientation({.orientation = edit.photo()->orientation()});
    }

    ui::components::AdjustmentsPanel& panel = *develop.adjustments_panel;
    kiv::Slider& strength = *panel.sharpen_strength_slider;
    kiv::Slider& radius = *panel.sharpen_radius_slider;
};

TEST_F(ShownEdit, without_a_photo_there_is_a_hint_and_nothing_moves) {
    window.switch_to_develop();
    show_frame();
    EXPECT_THAT(develop.canvas->image().message, HasSubstr("No photo is open"));
    start_drag(strength);
    EXPECT_EQ(window.gui().captured(), nullptr);
    EXPECT_EQ(strength.value, 0);
    mouse_button(false);
}

TEST_F(ShownEdit, a_photo_that_is_skipped_before_it_loads_leaves_nothing_waiting) {
    const auto photo = open_photo("skipped.dng");
    auto frame = photo->data_frame(application->engine());
    frame->loading_paused = true;
    const vantrel::jrs::WeakResRef awaited(frame->color_info);
    develop.set_edit(photo->first_edit());
    develop.set_edit(nullptr);
    frame.reset();
    EXPECT_TRUE(run_until([&] { return !awaited.lock(); }));
}

TEST_F(ShownEdit, presets_stay_where_they_are_when_a_photo_has_loaded) {
    const auto photo = open_photo("slow.dng");
    const auto frame = photo->data_frame(application->engine());
    frame->loading_paused = true;
    develop.set_edit(photo->first_edit());
    window.switch_to_develop();
    show_frame();
    ASSERT_EQ(photo->color_info(), nullptr);
    const kiv::Vector2f place = develop.preset_masonry->absolute_position();
    frame->loading_paused = false;
    application->engine().jobs().dispatch();
    ASSERT_TRUE(wait_for_picture());
    show_frame();
    EXPECT_EQ(develop.preset_masonry->absolute_position(), place);
}

TEST_F(ShownEdit, the_toolbar_takes_the_photo_under_the_cursor_along) {
    const auto edits = open_folder(2);
    for (const auto& edit : edits) {
        click(middle_of(*window.toolbar().develop_button));
        EXPECT_EQ(develop.edit(), edit);
        click(middle_of(*window.toolbar().grid_button));
        show_frame();
        tap(SDLK_RIGHT);
    }
}

TEST_F(ShownEdit, controls_and_zoom_follow_what_the_grid_does) {
    // Too large for the canvas.
    const auto edit = open_folder(1, 1200, 800).at(0);
    develop_cursor();
    const float lying = develop.view_zoom.target;
    drag(strength);
    ASSERT_GT(edit->adjustments->sharpening_strength.value, 0);

    tap(SDLK_TAB);
    show_frame();
    choose_reset_all(*grid.photo_tile(0).component);
    tap(SDLK_R, SDL_KMOD_LCTRL);
    develop_cursor();
    EXPECT_NE(develop.view_zoom.target, lying);
    EXPECT_EQ(strength.value, 0);
    drag(radius);
    EXPECT_GT(edit->adjustments->sharpening_radius.value, 1);
    EXPECT_EQ(edit->adjustments->sharpening_strength.value, 0);
}

TEST_F(ShownEdit, rotation_and_reset_are_the_same_in_both_workspaces) {
    const auto edit = open_folder(1).at(0);
    for (const bool in_develop : {false, true}) {
        SCOPED_TRACE(in_develop);
        if (in_develop) develop_cursor();
        edit->adjustments->orientation.set(3);
        tap(SDLK_R, SDL_KMOD_LCTRL);
        EXPECT_EQ(shown_orientation(*edit), 6);
        choose_reset_all(in_develop ? *develop.canvas : *grid.photo_tile(0).component);
        EXPECT_EQ(shown_orientation(*edit), 1);
    }
}

void answer_question(const kiv::Gui& gui, std::size_t answer) {
    std::vector<kiv::Button*> buttons;
    const auto find_buttons = [&](auto& self, const kiv::Container& parent) -> void {
        for (const auto& child : parent.children) {
            if (auto* const found = dynamic_cast<kiv::Button*>(child.get())) buttons.push_back(found);
            if (const auto* const container = dynamic_cast<kiv::Container*>(child.get())) self(self, *container);
        }
    };
    find_buttons(find_buttons, *gui.popups().back());
    buttons.at(answer)->click();
}

TEST_F(ShownEdit, many_photos_lose_their_stars_only_on_a_yes) {
    const auto edits = open_folder(12);
    for (const auto& edit : edits) edit->rating = 2;
    edits[4]->rejected = true;
    const auto count_rated = [&](int stars) {
        return std::ranges::count_if(edits, [&](const auto& edit) { return edit->rating == stars && !edit->rejected; });
    };
    tap(SDLK_A);
    tap(SDLK_4);
    EXPECT_EQ(count_rated(4), 12) << "they are raised";

    const struct {
        const char* name;
        std::function<void()> answer;
        bool is_yes;
    } answers[] = {
        {"Escape", [&] { tap(SDLK_ESCAPE); }, false},
        {"the digit again", [&] { tap(SDLK_3); }, true},
        {"Return", [&] { tap(SDLK_RETURN); }, true},
        {"Tab and Space", [&] { tap(SDLK_TAB), tap(SDLK_SPACE); }, false},
        {"the first button", [&] { answer_question(window.gui(), 0); }, false},
        {"the second button", [&] { answer_question(window.gui(), 1); }, true},
    };
    for (const auto& [name, answer, is_yes] : answers) {
        SCOPED_TRACE(name);
        for (const auto& edit : edits) edit->rating = 4;
        tap(SDLK_3);
        show_frame();
        EXPECT_EQ(application->status_message(), "");
        click(middle_of(*grid.photo_tile(0).component));
        tap(SDLK_5);
        EXPECT_EQ(count_rated(4), 12) << "nothing is answered yet";
        answer();
        EXPECT_TRUE(window.gui().popups().empty());
        EXPECT_EQ(count_rated(3), is_yes ? 12 : 0);
        EXPECT_EQ(grid.selection().size(), 12U);
    }

    for (const std::size_t raised : {3, 7}) edits[raised]->rating = 5;
    tap(SDLK_4);
    EXPECT_EQ(count_rated(4), 12) << "few of them had more";
}

TEST_F(ShownEdit, reset_all_asks_before_several_photos_lose_their_edits) {
    const auto edits = open_folder(3);
    for (const std::size_t edited : {0, 2}) {
        adjust_edit(*application, edits[edited], groups::contrast, true, [](auto& model) { model.contrast.set(2); });
    }
    const auto answer = [&](std::size_t button) {
        grid.photo_masonry->select_all(true);
        choose_reset_all(*grid.photo_tile(1).component);
        show_frame();
        ASSERT_EQ(window.gui().popups().size(), 1U);
        answer_question(window.gui(), button);
    };
    answer(0);
    for (const std::size_t edited : {0, 2}) EXPECT_EQ(edits[edited]->adjustments->contrast.value, 2);
    answer(1);
    for (const auto& edit : edits) EXPECT_EQ(edit->adjustments->modified_groups, 0U);
    EXPECT_TRUE(window.gui().popups().empty());
}

TEST_F(ShownEdit, in_the_large_preview_keys_change_no_other_photo) {
    const auto edits = open_folder(3);
    const struct {
        const char* name;
        std::function<void()> change;
        std::function<bool(const photo::Edit&)> is_changed;
    } cases[] = {
        {"stars", [&] { tap(SDLK_4); }, [](const photo::Edit& edit) { return edit.rating == 4; }},
        {"rejection", [&] { tap(SDLK_X); }, [](const photo::Edit& edit) { return edit.rejected; }},
        {"rotation", [&] { tap(SDLK_R, SDL_KMOD_LCTRL); },
         [](const photo::Edit& edit) {
             return edit.photo()->user_specified_orientation != photo::Photo::no_orientation;
         }},
        {"exposure",
         [&] {
             tap(SDLK_E);
             move_mouse(window.gui().mouse() + kiv::Vector2f{100, 0});
             mouse_button(true);
             mouse_button(false);
         },
         [](const photo::Edit& edit) { return edit.adjustments->base_exposure.value > 0; }},
    };
    tap(SDLK_A);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto changed = [&] {
            return std::ranges::count_if(edits, [&](const auto& edit) { return c.is_changed(*edit); });
        };
        tap(SDLK_SPACE);
        show_frame();
        tap(SDLK_RIGHT);
        c.change();
        EXPECT_EQ(changed(), 1);
        EXPECT_TRUE(c.is_changed(*grid.focussed_edit()));
        tap(SDLK_SPACE);
        c.change();
        EXPECT_GT(changed(), 1);
        EXPECT_EQ(application->status_message(), "3 photos changed");
    }
}

TEST_F(ShownEdit, a_click_on_the_cross_takes_the_rejection_back_and_leaves_the_stars) {
    const auto edit = open_folder(1).at(0);
    develop_cursor();
    tap(SDLK_3);
    tap(SDLK_X);
    show_frame();
    ASSERT_TRUE(edit->rejected);
    click(middle_of(*develop.canvas->rating));
    EXPECT_FALSE(edit->rejected);
    EXPECT_EQ(edit->rating, 3);
}

TEST_F(ShownEdit, pasting_from_the_previous_photo_takes_the_rotation_that_the_user_gave_it) {
    const auto edits = open_folder(2);
    develop_cursor();
    drag(strength);
    tap(SDLK_R, SDL_KMOD_LCTRL);
    tap(SDLK_RIGHT);
    ASSERT_TRUE(wait_for_picture());
    tap(SDLK_V, ctrl_shift);
    EXPECT_EQ(shown_orientation(*edits[1]), 8);
    EXPECT_EQ(edits[1]->adjustments->modified_groups, groups::sharpening);
    EXPECT_EQ(strength.value, edits[0]->adjustments->sharpening_strength.value);
}

TEST_F(ShownEdit, pasting_onto_a_photo_keeps_its_orientation_unless_the_user_has_turned_the_source) {
    auto& engine = application->engine();
    std::filesystem::create_directory(data_folder / "orientations");
    make_sample_photo(data_folder / "orientations/landscape.dng", 96, 64, engine.jobs());
    make_sample_photo(data_folder / "orientations/portrait.dng", 96, 64, engine.jobs(), 6);
    application->open_path(data_folder / "orientations");
    ASSERT_TRUE(run_until([] { return application->sequence() != nullptr; }));
    const auto edits = application->sequence()->visible_edits;
    for (const auto& edit : edits) {
        run_until_ready(edit->photo()->get_exif_data(engine.jobs(), engine.camera_metadata_resource()));
    }

    constexpr auto own = photo::Photo::no_orientation;
    struct Turned {
        int photo = own;
        int edit = own;
    };
    const struct {
        const char* name;
        Turned landscape;
        Turned portrait;
        int shown_portrait;
    } cases[] = {
        {"as the camera held it", {}, {}, 6},
        {"turned by the user", {}, {.photo = 3}, 3},
        {"after a photo that the user has turned back", {.photo = 1}, {}, 6},
        {"turned by a preset", {}, {.edit = 3}, 3},
        {"after a photo that the user has turned", {.photo = 8}, {.photo = 3}, 8},
        {"after one that a preset has turned", {.photo = 3, .edit = 8}, {.edit = 3}, 8},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        for (const auto& [edit, turned] : {std::pair(edits[0], row.landscape), {edits[1], row.portrait}}) {
            edit->photo()->user_specified_orientation = turned.photo;
            edit->adjustments->orientation.set(turned.edit);
        }
        paste_whole_edit(*application, edits[1], *edits[0]);
        EXPECT_EQ(shown_orientation(*edits[1]), row.shown_portrait);
        EXPECT_EQ(edits[1]->photo()->orientation(), row.shown_portrait) << "or it would not be saved";
    }
}

TEST_F(ShownEdit, a_filter_that_hides_it_leaves_cursor_and_selection_of_the_grid_alone) {
    const auto edits = open_folder(4);
    develop_cursor();
    tap(SDLK_TAB);
    for (const std::size_t good : {1, 2, 3}) edits[good]->rating = 4;
    grid.photo_masonry->set_selection({2, 3}, 3);
    tap(SDLK_4, SDL_KMOD_LALT);
    EXPECT_EQ(develop.edit(), edits[1]);
    EXPECT_EQ(grid.focussed_edit(), edits[3]);
    EXPECT_THAT(grid.selected_edits(), ElementsAre(edits[2], edits[3]));
}

TEST_F(ShownEdit, is_the_one_that_was_opened_though_it_has_left_the_filter) {
    const auto edits = open_folder(4);
    for (const auto& edit : edits) edit->rating = 3;
    tap(SDLK_2, SDL_KMOD_LALT);
    tap(SDLK_RIGHT);
    tap(SDLK_1);
    tap(SDLK_RETURN);
    EXPECT_EQ(develop.edit(), edits[1]);
    tap(SDLK_RIGHT);
    EXPECT_EQ(develop.edit(), edits[2]);
    tap(SDLK_LEFT);
    EXPECT_EQ(develop.edit(), edits[1]);
    tap(SDLK_TAB);
    EXPECT_THAT(application->sequence()->visible_edits, ElementsAre(edits[0], edits[2], edits[3]));
    EXPECT_EQ(grid.focussed_edit(), edits[2]);
}

TEST_F(ShownEdit, an_unreadable_photo_wears_nothing_of_the_one_before) {
    open_folder(1);
    develop_cursor();
    tap(SDLK_4);
    drag(strength);
    const auto unreadable = open_photo("unreadable.dng")->first_edit();
    std::fstream(unreadable->photo()->path, std::ios::in | std::ios::out) << std::string(20'000, 'x');
    develop.set_edit(unreadable);
    EXPECT_EQ(develop.canvas->rating->value, 0) << "while it loads";
    EXPECT_EQ(strength.value, 0);

    const int shown = pictures->count;
    key(SDLK_ESCAPE, true);
    ASSERT_TRUE(
        run_until([&] { return !develop.canvas->loading && develop.group_mix[MixGroup::exposure].value == 0; }));
    key(SDLK_ESCAPE, false);
    ASSERT_TRUE(run_until([&] { return develop.group_mix[MixGroup::exposure].value == 1; }));
    EXPECT_EQ(pictures->count, shown);
    EXPECT_TRUE(run_until([&] { return develop.canvas->image().message.find("damaged") != std::string::npos; }));

    tap(SDLK_E);
    EXPECT_FALSE(kiv::is_mouse_relative(window.window())) << "nobody would see what the mouse does";
}

TEST_F(ShownEdit, a_drag_ends_with_its_photo) {
    const auto edits = open_folder(2);
    develop_cursor();
    start_drag(*panel.crop_rotation_slider);
    tap(SDLK_RIGHT);
    ASSERT_TRUE(wait_for_picture());
    move_mouse(window.gui().mouse() + kiv::Vector2f{10, 0});
    mouse_button(false);
    EXPECT_EQ(edits[1]->adjustments->modified_groups, 0U);
    EXPECT_EQ(develop.crop_guides_fade.to, 0);
    EXPECT_TRUE(run_until([&] { return std::filesystem::exists(edits[0]->photo()->sidecar_path()); }));
}

TEST_F(ShownEdit, plugins_hear_the_end_of_a_change_while_its_photo_is_still_shown) {
    struct Witness final : Plugin {
        explicit Witness(Application& owner) : Plugin(owner, "Witness") {
            owner.event_bus().subscribe(*this, edit_events);
        }
        void e_edit_adjusted(const std::shared_ptr<photo::Edit>& edit, std::uint64_t, bool commit) override {
            if (!commit) return;
            ++ends;
            const auto& sequence = application.sequence();
            late += !application.in_develop_workspace() || application.current_edit() != edit || !sequence ||
                    sequence->index_of(edit.get()) < 0;
        }
        int ends = 0;
        int late = 0;
    };
    static Witness witness(*application);
    const std::pair<const char*, std::function<void()>> ways_out[] = {
        {"other workspace", [&] { window.switch_to_grid(); }},
        {"next photo", [&] { application->event_bus().e_develop_next_photo(); }},
        {"filtered out",
         [&] {
             develop.edit()->rejected = true;
             application->sequence()->filter_flags &= static_cast<std::uint8_t>(~photo::EditSequence::show_rejected);
             application->event_bus().e_sequence_filter_changed();
         }},
        {"deleted",
         [&] {
             std::filesystem::remove(develop.edit()->photo()->path);
             application->reload_directory();
         }},
        {"folder closed", [&] { application->set_sequence(nullptr); }},
    };
    for (const auto& [name, leave] : ways_out) {
        for (const bool by_key : {false, true}) {
            SCOPED_TRACE(fmt::format("{}, by key: {}", name, by_key));
            open_folder(2, 96, 64);
            develop_cursor();
            // The Grid's panel doesn't have it yet.
            add_preset();
            by_key ? tap(SDLK_E) : start_drag(strength);
            SDL_Event motion{.type = SDL_EVENT_MOUSE_MOTION};
            motion.motion.xrel = 50;
            if (by_key) send(motion);
            witness.ends = witness.late = 0;
            leave();
            EXPECT_EQ(witness.ends, 1);
            EXPECT_EQ(witness.late, 0);
            mouse_button(false);
            TearDown();
            ASSERT_TRUE(application->presets().delete_preset("Strong"));
            application->event_bus().e_presets_changed();
        }
    }
}

TEST_F(ShownEdit, a_preset_is_tried_only_while_its_tile_is_under_the_mouse) {
    const auto edit = open_folder(1).at(0);
    develop_cursor();
    add_preset();
    move_mouse(middle_of(*develop.preset_masonry->tiles().at(0)->component));
    ASSERT_EQ(panel.contrast_slider->value, 2);
    tap(SDLK_A, SDL_KMOD_LSHIFT);
    show_frame();
    EXPECT_EQ(panel.contrast_slider->value, 0);
    drag(strength);
    EXPECT_GT(edit->adjustments->sharpening_strength.value, 0);

    tap(SDLK_A, SDL_KMOD_LSHIFT);
    show_frame();
    move_mouse(middle_of(*develop.preset_masonry->tiles().at(0)->component));
    ASSERT_TRUE(application->presets().delete_preset("Strong"));
    application->event_bus().e_presets_changed();
    EXPECT_EQ(panel.contrast_slider->value, 0);
}

void click_create_preset(const ui::workspaces::DevelopWorkspace& develop) {
    const auto* const column = develop.preset_masonry->parent->parent;
    for (const auto& part : column->children) {
        if (auto* const button = dynamic_cast<kiv::Button*>(part.get())) return button->click();
    }
    FAIL();
}

TEST_F(ShownEdit, becomes_no_preset_in_place_of_another_without_a_question) {
    const auto edit = open_folder(1).front();
    develop_cursor();
    const auto& popups = window.gui().popups();
    const auto save_with_contrast = [&](float contrast) {
        edit->adjustments->contrast.set(contrast);
        click_create_preset(develop);
        auto& form = dynamic_cast<ui::components::CreatePresetPanel&>(*popups.back()->children.front());
        form.on_save("Mine", groups::all);
    };
    const auto saved_contrast = [] { return application->presets().load_preset("Mine")->adjustments.contrast.value; };
    save_with_contrast(0.5F);
    EXPECT_TRUE(popups.empty());
    save_with_contrast(0.25F);
    EXPECT_EQ(popups.size(), 2U);
    EXPECT_EQ(saved_contrast(), 0.5F);
    answer_question(window.gui(), 1);
    EXPECT_EQ(saved_contrast(), 0.25F);
    EXPECT_TRUE(popups.empty());
    EXPECT_TRUE(application->presets().delete_preset("Mine"));
}

TEST_F(ShownEdit, forms_keep_keys_from_the_photos_behind_them) {
    const auto edits = open_folder(2);
    const std::pair<const char*, std::function<void()>> forms[] = {
        {"album", [&] { tap(SDLK_E, SDL_KMOD_LCTRL); }},
        {"error", [&] { application->report_error({.message = "The disk is full."}, {.offer_abort = true}); }},
        {"preset", [&] { click_create_preset(develop); }},
    };
    for (const auto& [name, open] : forms) {
        SCOPED_TRACE(name);
        if (name == std::string("preset")) develop_cursor();
        for (const auto& edit : edits) edit->rating = 3;
        const int workspace = application->workspace_type();
        open();
        show_frame();
        ASSERT_EQ(window.gui().popups().size(), 1U);
        // As after a click on a box of the form.
        window.gui().set_focused(nullptr);
        move_mouse(middle_of(strength));
        for (const SDL_Keycode code : {SDLK_9, SDLK_0, SDLK_X, SDLK_E, SDLK_BACKSPACE, SDLK_RIGHT, SDLK_TAB, SDLK_A}) {
            tap(code);
        }
        EXPECT_FALSE(kiv::is_mouse_relative(window.window()));
        EXPECT_EQ(application->workspace_type(), workspace);
        EXPECT_EQ(application->current_edit(), edits[0]);
        for (const auto& edit : edits) {
            EXPECT_EQ(edit->rating, 3);
            EXPECT_FALSE(edit->rejected);
            EXPECT_EQ(edit->adjustments->modified_groups, 0U);
        }
        tap(SDLK_ESCAPE);
        EXPECT_TRUE(window.gui().popups().empty());
    }
}

TEST_F(ShownEdit, lenses_that_come_late_leave_the_saved_lens_alone) {
    auto& database = const_cast<vantrel::jrs::ResRef<LensFunDatabase>&>(application->lens_database());
    database = vantrel::jrs::make_resource<LensFunDatabase>(application->engine().jobs(), "late lenses");
    auto lenses = *load_lensfun_database();
    const LensFunLens& lens = *std::ranges::find_if(lenses.lenses, [](const auto& l) { return !l.distortion.empty(); });
    const std::string model = lens.models.front();
    const auto photo = open_folder(1).at(0)->photo();
    photo->lens_maker = lenses.first_maker(lens.maker_ids);
    photo->lens_model = model;
    develop_cursor();

    const auto tick = [&] { panel.distortion_checkbox->on_toggle(panel.distortion_checkbox->checked = true); };
    database.produce(std::move(lenses));
    tick();
    EXPECT_EQ(photo->lens_model, model) << "the lists are still empty";
    ASSERT_TRUE(run_until([&] { return panel.model_combobox->selected_item() != nullptr; }));
    panel.distortion_checkbox->on_toggle(false);
    ASSERT_TRUE(application->finish_saving());
    EXPECT_FALSE(exists(photo->sidecar_path())) << "nothing has changed";
    tick();
    EXPECT_EQ(photo->lens_model, model);
    EXPECT_TRUE(photo->distortion);
}

TEST_F(ShownEdit, coefficients_that_cannot_be_computed_again_stay) {
    application->lens_database().wait();
    const struct {
        const char* name;
        std::string model;
        bool ticked;
    } cases[] = {
        {"no lens", "", false},
        {"no lens, but ticked", "", true},
        {"a lens of another database", "Unheard-of 50mm f/0.5", true},
        {"a known lens with nothing ticked", application->lens_database()->lenses.front().models.front(), false},
    };
    const vantrel::LensCorrection coefficients{.max_valid_r = 3, .distortion = {1, {0.9F, 0, 0.1F, 0, 0}}};
    const auto edits = open_folder(std::size(cases));
    for (std::size_t i = 0; i < edits.size(); ++i) {
        SCOPED_TRACE(cases[i].name);
        const auto photo = edits[i]->photo();
        photo->lens_model = cases[i].model;
        photo->distortion = cases[i].ticked;
        edits[i]->adjustments->lens_correction = coefficients;
        edits[i]->adjustments->modified_groups = groups::lens_correction;
        const auto before = photo->to_json();
        window.switch_to_grid();
        grid.focus_tile(static_cast<int>(i));
        develop_cursor();
        EXPECT_EQ(edits[i]->adjustments->lens_correction, coefficients);
        EXPECT_EQ(photo->to_json()["lens_correction"], before["lens_correction"]);
    }
    panel.tca_checkbox->on_toggle(panel.tca_checkbox->checked = true);
    EXPECT_NE(edits.back()->adjustments->lens_correction, coefficients) << "the user's choice replaces them";
}

TEST_F(ShownEdit, of_the_lenses_of_one_name_a_photo_keeps_the_one_that_was_chosen) {
    application->lens_database().wait();
    const auto& lenses = application->lens_database()->lenses;
    // The same lens, measured on two cameras.
    std::vector<const LensFunLens*> twins;
    for (const LensFunLens& lens : lenses) {
        const auto is_twin = [&](const LensFunLens& other) {
            return other.first_model() == lens.first_model() && other.maker_ids == lens.maker_ids &&
                   other.crop_factor != lens.crop_factor && !other.distortion.empty();
        };
        if (lens.distortion.empty() || !std::ranges::any_of(lenses, is_twin)) continue;
        if (twins.empty() || is_twin(*twins.front())) twins.push_back(&lens);
    }
    ASSERT_GE(twins.size(), 2U);

    const auto edit = open_folder(2)[0];
    develop_cursor();
    panel.show_all_lenses_checkbox->on_toggle(panel.show_all_lenses_checkbox->checked = true);
    panel.mount_combobox->select_user_id(0);
    panel.mount_combobox->on_select(0);
    const auto tick = [&](bool ticked) {
        panel.distortion_checkbox->on_toggle(panel.distortion_checkbox->checked = ticked);
    };
    tick(true);
    for (const LensFunLens* const lens : twins) {
        SCOPED_TRACE(lens->crop_factor);
        panel.model_combobox->select_user_id(reinterpret_cast<std::uintptr_t>(lens));
        panel.model_combobox->on_select(0);
        const auto chosen = edit->photo()->to_json();
        tap(SDLK_RIGHT);
        ASSERT_TRUE(wait_for_picture());
        tap(SDLK_LEFT);
        ASSERT_TRUE(wait_for_picture());
        EXPECT_EQ(edit->photo()->to_json(), chosen);
        tick(false);
        tick(true);
        EXPECT_EQ(edit->photo()->to_json(), chosen) << "the lists show the other one";
    }
}

TEST_F(ShownEdit, looking_through_the_lenses_of_another_mount_keeps_the_correction) {
    application->lens_database().wait();
    const LensFunDatabase& database = *application->lens_database();
    const auto lens = std::ranges::find_if(
        database.lenses, [](const LensFunLens& row) { return row.mounts.size() == 1 && !row.distortion.empty(); });
    const auto edit = open_folder(1).at(0);
    develop_cursor();
    panel.show_all_lenses_checkbox->on_toggle(panel.show_all_lenses_checkbox->checked = true);
    panel.mount_combobox->select_user_id(0);
    panel.mount_combobox->on_select(0);
    panel.model_combobox->select_user_id(reinterpret_cast<std::uintptr_t>(&*lens));
    panel.distortion_checkbox->on_toggle(panel.distortion_checkbox->checked = true);
    const vantrel::LensCorrection chosen = edit->adjustments->lens_correction;
    ASSERT_TRUE(chosen.distortion.valid);

    const auto* const other_mount = &database.mounts[lens->mounts[0] == &database.mounts[0] ? 1 : 0];
    panel.mount_combobox->select_user_id(reinterpret_cast<std::uintptr_t>(other_mount));
    panel.mount_combobox->on_select(0);
    EXPECT_EQ(edit->adjustments->lens_correction, chosen);
    panel.tca_checkbox->on_toggle(panel.tca_checkbox->checked = true);
    EXPECT_EQ(edit->adjustments->lens_correction.distortion, chosen.distortion);
}

TEST_F(ShownEdit, a_lens_chosen_with_nothing_ticked_is_saved_again_after_a_failure) {
    application->lens_database().wait();
    const auto photo = open_folder(1).at(0)->photo();
    develop_cursor();
    const auto folder = photo->path.parent_path();
    std::filesystem::rename(folder, data_folder / "unplugged");
    panel.show_all_lenses_checkbox->on_toggle(panel.show_all_lenses_checkbox->checked = true);
    const int other_lens = panel.model_combobox->items().back()->id();
    panel.model_combobox->select(other_lens);
    panel.model_combobox->on_select(other_lens);
    EXPECT_FALSE(application->finish_saving());

    std::filesystem::rename(data_folder / "unplugged", folder);
    ASSERT_TRUE(application->finish_saving());
    const auto stored = vantrel::read_json(photo->sidecar_path());
    ASSERT_TRUE(stored);
    EXPECT_EQ(stored->at("lens_correction").at("lens_model"), photo->lens_model);
}

TEST_F(ShownEdit, photos_are_exported_each_time_that_the_user_leaves_them) {
    BoolSetting& automatic = application->find_plugin<plugins::photo::AutoExporter>()->export_automatic;
    const auto exports_after = [&](SDL_Keycode code) {
        application->exporter().clear();
        tap(code);
        std::vector<std::string> names;
        for (const auto& started : application->exporter().exports()) {
            names.push_back(std::filesystem::path(started.path.info()).filename());
        }
        application->exporter().clear();
        return names;
    };
    open_folder(3);
    develop_cursor();
    EXPECT_THAT(exports_after(SDLK_TAB), IsEmpty());

    automatic.set(true);
    for (int visit = 0; visit < 2; ++visit) {
        tap(SDLK_RETURN);
        show_frame();
        drag(strength);
        EXPECT_THAT(exports_after(SDLK_TAB), ElementsAre("0.jpg"));
    }
    tap(SDLK_RIGHT);
    EXPECT_THAT(exports_after(SDLK_RETURN), IsEmpty());
    ASSERT_TRUE(wait_for_picture());

    application->sequence()->edits[0]->rejected = true;
    application->sequence()->filter_flags &= static_cast<std::uint8_t>(~photo::EditSequence::show_rejected);
    application->event_bus().e_sequence_filter_changed();
    EXPECT_THAT(exports_after(SDLK_RIGHT), ElementsAre("1.jpg"));
    ASSERT_TRUE(wait_for_picture());
    tap(SDLK_X);
    EXPECT_THAT(exports_after(SDLK_LEFT), IsEmpty()) << "it is rejected";
    automatic.set(false);
}

TEST_F(ShownEdit, a_preset_clicked_in_develop_reaches_all_photos_selected_in_the_grid) {
    const auto edits = open_folder(3);
    add_preset();
    SDL_SetModState(SDL_KMOD_LSHIFT);
    click(middle_of(*grid.photo_tile(1).component));
    SDL_SetModState(SDL_KMOD_NONE);
    ASSERT_THAT(grid.selected_edits(), ElementsAre(edits[0], edits[1]));
    develop_cursor();
    const kiv::Vector2f preset = middle_of(*develop.preset_masonry->tiles().at(0)->component);
    click(preset, SDL_BUTTON_MIDDLE);
    EXPECT_EQ(edits[0]->adjustments->contrast.value, 0);
    click(preset);
    EXPECT_THAT(application->status_message(), HasSubstr("2 photos"));
    for (std::size_t i = 0; i < edits.size(); ++i) EXPECT_EQ(edits[i]->adjustments->contrast.value, i < 2 ? 2 : 0) << i;
}

TEST_F(ShownEdit, preset_previews_follow_the_cursor_of_the_grid) {
    const auto edits = open_folder(3);
    add_preset();
    const auto previewed = [&] {
        return static_cast<ui::components::EditTile&>(*grid.preset_masonry->tiles().at(0)).edit->photo();
    };
    tap(SDLK_END);
    EXPECT_EQ(previewed(), edits[2]->photo());
    tap(SDLK_HOME);
    EXPECT_EQ(previewed(), edits[0]->photo());
    show_frame();
    SDL_SetModState(SDL_KMOD_LSHIFT);
    click(middle_of(*grid.photo_tile(1).component));
    SDL_SetModState(SDL_KMOD_NONE);
    EXPECT_EQ(previewed(), edits[1]->photo());
}

}  // namespace
}  // namespace quillfaren
