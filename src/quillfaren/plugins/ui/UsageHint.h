#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>

namespace kiv {
class Container;
class Popup;
}  // namespace kiv

namespace quillfaren {

class Application;

namespace plugins::ui {

/// A short lesson about a faster way to work. Derive a class from it and hand it to UsageHints::add_hint. Main thread
/// only.
class UsageHint {
public:
    /// `hint_icon` is one glyph of the icon font.
    UsageHint(std::string hint_name, std::string hint_icon) : name(std::move(hint_name)), icon(std::move(hint_icon)) {}
    UsageHint(const UsageHint&) = delete;
    UsageHint& operator=(const UsageHint&) = delete;
    virtual ~UsageHint() = default;

    /// The page that explains it all.
    virtual std::unique_ptr<kiv::Container> build_ui(Application& application) = 0;
    /// Brings `relevance` up to date with what the user does. Called in every frame.
    virtual void update_relevance(Application& application, float elapsed_seconds) = 0;
    /// While the page is open, in every frame: draw over the interface, move what is on the page.
    virtual void draw_overlay(Application& /*application*/, kiv::Popup& /*page*/) {}
    virtual void update(Application& /*application*/, kiv::Popup& /*page*/, float /*elapsed_seconds*/) {}

    const std::string name;
    const std::string icon;
    /// From 0 to 1: above 0.8 the hint is offered, below 0.5 no longer.
    float relevance = 0;
    /// When the page was opened last, in milliseconds of SDL's clock. At first long ago.
    std::int64_t last_shown_ms = -16'777'215;
    bool offered = false;
    /// The interface behind the page stays as bright as it is.
    bool undimmed = false;
};

}  // namespace plugins::ui
}  // namespace quillfaren
