#pragma once

#include <cstddef>
#include <string>

#include "quillfaren/Plugin.h"

namespace kiv {
class Label;
class Popup;
}  // namespace kiv

namespace quillfaren::plugins::ui {

/// Asks before the program quits on photos that are still being exported or edited automatically, and quits by itself
/// once they are done. Also asks before settings are lost that can't be saved.
class QuitQuestion final : public Plugin {
public:
    explicit QuitQuestion(Application& owner) : Plugin(owner, "QuitQuestion") {}

    // False when the user is asked first. To quit again while the question is open means yes.
    bool may_drop_work();
    bool may_lose_settings();

    void update(float elapsed_seconds) override;

private:
    /// Empty when nothing is left to do.
    std::string describe_work() const;

    kiv::Popup* question_ = nullptr;
    kiv::Label* text_ = nullptr;
    kiv::Popup* settings_question_ = nullptr;
    /// Failed exports that the user knew of when the question was asked.
    std::size_t known_failures_ = 0;
};

}  // namespace quillfaren::plugins::ui
