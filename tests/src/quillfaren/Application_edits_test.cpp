#include <nlohmann/json.hpp>

#include "quillfaren/actions/edit_actions.h"
#include "quillfaren/ui/workspaces/DevelopWorkspace.h"
#include "tests/src/quillfaren/PhotoFixture.h"
#include "vantrel/adjustments/AdjustmentsModel.h"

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

TEST_F(ApplicationEdits, no_change_goes_further_than_a_sidecar_keeps) {
    const auto edit = open_photo("far.dng")->first_edit();
    adjust_edit(*application, edit, vantrel::adjustment_groups::all, false, [](vantrel::AdjustmentsModel& model) {
        model.color_balance_shadows[1] = 5;
        model.crop_translate.x() = -3;
    });
    photo::Edit read_again(edit->photo());
    read_again.load_json(edit->to_json());
    EXPECT_EQ(read_again.to_json(), edit->to_json());
}

}  // namespace
}  // namespace quillfaren
