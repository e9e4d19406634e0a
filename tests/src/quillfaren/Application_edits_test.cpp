#include "quillfaren/ui/workspaces/DevelopWorkspace.h"
#include "tests/src/quillfaren/PhotoFixture.h"

namespace quillfaren {
namespace {

using ApplicationEdits = PhotoFixture;

TEST_F(ApplicationEdits, actions_mean_the_photo_in_the_develop_view) {
    auto& window = application->main_window();
    std::vector<std::shared_ptr<photo::Edit>> changed;
    const auto act = [&](Application&, const std::shared_ptr<photo::Edit>& edit) { changed.push_back(edit); };
    window.switch_to_develop();
    EXPECT_EQ(application->current_edit(), nullptr);
    EXPECT_EQ(application->for_each_target_edit(act), 0);

    const auto edit = open_photo("shown.dng")->first_edit();
    window.develop_workspace().set_edit(edit);
    EXPECT_EQ(application->current_edit(), edit);
    EXPECT_EQ(application->for_each_target_edit(act), 1);
    EXPECT_EQ(changed, std::vector{edit});
    window.develop_workspace().set_edit(nullptr);
    window.switch_to_grid();
}

}  // namespace
}  // namespace quillfaren
