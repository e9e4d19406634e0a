#include "quillfaren/EventBus.h"

#include <SDL3/SDL.h>
#include <gmock/gmock.h>

#include "quillfaren/actions/KeyboardShortcut.h"
#include "quillfaren/photo/Photo.h"
#include "quillfaren/plugins/plugin_list.h"
#include "quillfaren/settings/ApplicationSettings.h"
#include "tests/src/quillfaren/ApplicationFixture.h"

namespace quillfaren {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class EventBusTest : public ApplicationFixture {
protected:
    /// Writes down what it hears.
    class Listener final : public Plugin {
    public:
        Listener(EventBusTest& test, const char* listener_name, std::uint64_t mask)
            : Plugin(*EventBusTest::application, listener_name), heard_(test.heard) {
            event_mask = mask;
        }

        bool input_event(const SDL_Event& event) override {
            heard_.push_back(std::string(name) + " input");
            return consumes || Plugin::input_event(event);
        }
        void e_edit_commit(const std::shared_ptr<photo::Edit>&) override {
            heard_.push_back(std::string(name) + " edit");
        }
        void e_setting_changed(const Setting&) override { heard_.push_back(std::string(name) + " setting"); }

        bool consumes = false;

    private:
        std::vector<std::string>& heard_;
    };

    static SDL_Event event_of(std::uint32_t type) {
        SDL_Event event{};
        event.type = type;
        return event;
    }

    std::vector<std::string> heard;
    EventBus bus{*application};
    Listener first{*this, "first", Plugin::edit_events | Plugin::keyboard_input};
    Listener second{*this, "second", Plugin::edit_events | Plugin::keyboard_input | Plugin::application_events};
};

TEST_F(EventBusTest, tells_the_listeners_in_order) {
    bus.subscribe_all({&first, &second});
    bus.e_edit_commit(nullptr);
    bus.e_setting_changed(application->settings().thumbdb_enable);
    EXPECT_THAT(heard, ElementsAre("first edit", "second edit", "second setting"));

    heard.clear();
    {
        const EventBus::Suspension suspension(bus);
        bus.e_edit_commit(nullptr);
    }
    EXPECT_THAT(heard, IsEmpty());
}

TEST_F(EventBusTest, all_hear_of_the_same_edit_although_a_listener_closes_it) {
    struct Closer final : Plugin {
        explicit Closer(std::shared_ptr<photo::Edit>& shown_edit)
            : Plugin(*EventBusTest::application, "closer"), shown(shown_edit) {}
        void e_edit_metadata_changed(const std::shared_ptr<photo::Edit>& edit) override {
            told = edit;
            shown.reset();
        }
        std::shared_ptr<photo::Edit>& shown;
        std::shared_ptr<photo::Edit> told;
    };
    const auto edit = std::make_shared<photo::Edit>(std::make_shared<photo::Photo>("a.nef", "a.qfa", nullptr));
    auto shown = edit;
    Closer early{shown}, late{shown};
    for (Closer* closer : {&early, &late}) bus.subscribe(*closer, Plugin::edit_events);
    bus.e_edit_metadata_changed(shown);
    EXPECT_EQ(late.told, edit);
}

TEST_F(EventBusTest, subscribes_to_one_family_at_a_time) {
    bus.subscribe(first, Plugin::application_events | Plugin::job_events);
    bus.subscribe(first, 0x80);
    bus.subscribe(first, Plugin::application_events);
    bus.subscribe(first, Plugin::application_events);
    bus.e_setting_changed(application->settings().thumbdb_enable);
    EXPECT_THAT(heard, ElementsAre("first setting"));
}

TEST_F(EventBusTest, input_goes_round_the_interface) {
    first.consumes = second.consumes = true;
    second.capture_before_ui = true;
    bus.subscribe_all({&first, &second});
    EXPECT_TRUE(bus.input_event_capturing(event_of(SDL_EVENT_KEY_UP)));
    EXPECT_TRUE(bus.input_event(event_of(SDL_EVENT_KEY_UP)));
    EXPECT_FALSE(bus.input_event(event_of(SDL_EVENT_TEXT_EDITING)));
    EXPECT_FALSE(bus.input_event(event_of(SDL_EVENT_MOUSE_MOTION)));
    EXPECT_THAT(heard, ElementsAre("second input", "first input"));
}

TEST_F(EventBusTest, the_first_matching_shortcut_runs) {
    const auto add_shortcut = [this](Plugin& plugin, const char* label) {
        auto shortcut = std::make_shared<KeyboardShortcut>(grid_workspace, label);
        shortcut->add_combination({.text = "+"});
        shortcut->action = [this, label](Application&) { heard.emplace_back(label); };
        plugin.shortcuts.push_back(std::move(shortcut));
    };
    add_shortcut(first, "Zoom in");
    add_shortcut(first, "Larger");
    add_shortcut(second, "Zoom in");
    // Its shortcuts alone make `first` hear the keyboard.
    first.event_mask = 0;
    bus.subscribe_all({&first, &second});

    auto typed = event_of(SDL_EVENT_TEXT_INPUT);
    typed.text.text = "+";
    EXPECT_TRUE(bus.input_event(typed));
    EXPECT_THAT(heard, ElementsAre("first input", "Zoom in"));
    EXPECT_EQ(application->status_message(), "Zoom in");
}

TEST_F(EventBusTest, finds_keys_that_two_plugins_claim) {
    std::vector<std::unique_ptr<Plugin>> plugins;
    const auto add_plugin = [&](const char* name, int workspaces, KeyboardShortcut::Combination combination) {
        plugins.push_back(std::make_unique<Plugin>(*application, name));
        auto shortcut = std::make_shared<KeyboardShortcut>(workspaces, "Action");
        shortcut->add_combination(std::move(combination));
        plugins.back()->shortcuts.push_back(std::move(shortcut));
    };
    add_plugin("A", all_workspaces, {.keycode = SDLK_X});
    add_plugin("B", grid_workspace, {.keycode = SDLK_X});
    add_plugin("C", develop_workspace, {.preset_mask = 1, .keycode = SDLK_X});
    add_plugin("D", develop_workspace, {.preset_mask = 2, .keycode = SDLK_X});
    add_plugin("E", develop_workspace, {.modifiers = SDL_KMOD_CTRL, .keycode = SDLK_X});
    EXPECT_THAT(find_key_conflicts(plugins),
                ElementsAre("Conflicting keybindings in: A and B: X", "Conflicting keybindings in: A and C: X",
                            "Conflicting keybindings in: A and D: X"));
}

}  // namespace
}  // namespace quillfaren
