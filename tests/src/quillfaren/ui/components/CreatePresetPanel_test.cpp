#include "quillfaren/ui/components/CreatePresetPanel.h"

#include <gmock/gmock.h>

#include "kiv/widgets/Button.h"
#include "kiv/widgets/TextField.h"
#include "tests/kiv/TestInterface.h"

namespace quillfaren::ui::components {
namespace {

using testing::ElementsAre;
using testing::Pair;

TEST(CreatePresetPanel, saves_only_with_a_name_and_a_group) {
    // Denoise, exposure and the crop's position, which doesn't belong to a look.
    constexpr std::uint64_t changed = 0x1 | 0x10 | 0x200;
    kiv::TestInterface interface({900, 700});
    auto& form = *interface.place<CreatePresetPanel>({{0, 0}, {900, 700}}, changed);
    std::vector<std::pair<std::string, std::uint64_t>> saved;
    form.on_save = [&](const std::string& name, std::uint64_t groups) { saved.emplace_back(name, groups); };
    const auto press = [&](const std::string& text) {
        for (const kiv::ComponentPtr& child : form.children) {
            auto* const button = dynamic_cast<kiv::Button*>(child.get());
            if (button != nullptr && button->text() == text) button->click();
        }
    };

    press("Save");
    form.name_field->focus();
    interface.type(" Warm ");
    interface.key(SDLK_RETURN);
    press("Uncheck all");
    press("Save");
    press("Check all");
    press("Save");
    EXPECT_THAT(saved, ElementsAre(Pair("Warm", 0x1FF811), Pair("Warm", 0x1FFBBF)));
}

}  // namespace
}  // namespace quillfaren::ui::components
