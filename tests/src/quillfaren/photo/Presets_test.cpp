#include "quillfaren/photo/Presets.h"

#include <gmock/gmock.h>

#include <nlohmann/json.hpp>

#include "tests/src/quillfaren/photo/PhotoFolder.h"
#include "tests/src/vantrel/adjustments/changed_settings.h"

namespace quillfaren::photo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
namespace groups = vantrel::adjustment_groups;

class PresetStore : public PhotoFolder {
protected:
    PresetStore() { store.directory = folder / "new" / "presets"; }

    std::vector<std::string> loaded_names() {
        store.load_all();
        std::vector<std::string> names;
        for (const auto& preset : store.presets) names.push_back(preset.name);
        return names;
    }

    Presets store;
    vantrel::AdjustmentsModel changed = vantrel::all_changed();
};

TEST_F(PresetStore, saves_the_chosen_groups) {
    EXPECT_THAT(loaded_names(), IsEmpty());
    changed.modified_groups = groups::contrast;
    ASSERT_TRUE(store.save_preset("Warm ☀", changed));
    ASSERT_TRUE(store.save_preset("CON", changed, groups::saturation | groups::gradients));
    EXPECT_THAT(loaded_names(), ElementsAre("CON", "Warm ☀"));
    EXPECT_TRUE(exists("new/presets/_CON.json.json"));
    EXPECT_EQ(store.presets[0].adjustments.modified_groups, groups::saturation | groups::gradients);

    const auto warm = store.load_preset("Warm ☀");
    ASSERT_TRUE(warm);
    EXPECT_EQ(warm->adjustments.modified_groups, groups::contrast);
    EXPECT_EQ(warm->adjustments.contrast.value, changed.contrast.value);
    EXPECT_EQ(warm->adjustments.saturation.value, 0);

    ASSERT_TRUE(store.save_preset("CON", changed, groups::sharpening)) << "the same name replaces";
    EXPECT_EQ(store.load_preset("CON")->adjustments.modified_groups, groups::sharpening);
}

TEST_F(PresetStore, neither_writes_nor_reads_lens_coefficients) {
    ASSERT_TRUE(store.save_preset("Saved", changed, groups::contrast | groups::lens_correction));
    EXPECT_THAT(read("new/presets/Saved.json.json"), testing::Not(HasSubstr("lens_correction")));

    auto by_hand = nlohmann::json::object();
    changed.to_json(by_hand, groups::contrast | groups::lens_correction);
    write("new/presets/By hand.json.json", by_hand.dump());
    store.load_all();
    EXPECT_EQ(store.presets.at(0).adjustments.modified_groups, groups::contrast);
    EXPECT_EQ(store.load_preset("By hand")->adjustments.modified_groups, groups::contrast);
}

TEST_F(PresetStore, never_replaces_a_preset_of_another_name) {
    ASSERT_TRUE(store.save_preset("A/B", changed, groups::contrast));
    const auto refused = store.save_preset("A:B", changed, groups::saturation);
    ASSERT_FALSE(refused);
    EXPECT_EQ(refused.error().message, "Saving preset failed.");
    EXPECT_THAT(refused.error().reason, HasSubstr("'A/B'"));
    EXPECT_THAT(loaded_names(), ElementsAre("A/B"));
    EXPECT_EQ(store.presets[0].adjustments.modified_groups, groups::contrast);
}

TEST_F(PresetStore, reads_foreign_files_and_passes_over_broken_ones) {
    store.directory = folder;
    write("Cool.json", R"({"base_exposure": 1})");
    write("Nameless.JSON", R"({"adjustments": {"contrast": 1}, "name": 7})");
    write("Bad.json", "{");
    write("Bad 2.json.json", "{");
    write("notes.txt", "{}");
    std::filesystem::create_directory(folder / "folder.json");
    EXPECT_THAT(loaded_names(), ElementsAre("Cool", "Nameless"));
    EXPECT_EQ(store.presets[0].adjustments.modified_groups, groups::base_exposure);

    EXPECT_EQ(store.load_preset("Cool").error().message, "Cannot load preset");
    EXPECT_EQ(store.load_preset("Bad 2").error().message, "Cannot parse preset JSON");
    ASSERT_TRUE(store.save_preset("Bad 2", changed, groups::contrast));
    EXPECT_EQ(read("Bad 2.json.json.damaged"), "{");
    EXPECT_THAT(store.unreadable, testing::UnorderedElementsAre("Bad.json", "Bad 2.json.json"));

    const std::string edits = R"({"edits": [{"rating": 4}]})";
    write("wedding.qfa", edits);
    std::filesystem::create_symlink("wedding.qfa", preset_file_path(folder, "Linked"));
    ASSERT_TRUE(store.save_preset("Linked", changed, groups::contrast));
    EXPECT_EQ(read("wedding.qfa"), edits);
    EXPECT_TRUE(store.load_preset("Linked"));
}

TEST_F(PresetStore, renames) {
    for (const char* name : {"Old", "Taken"}) ASSERT_TRUE(store.save_preset(name, changed, groups::contrast));
    store.load_all();
    ASSERT_TRUE(store.save_preset("A/B", changed, groups::contrast));

    EXPECT_EQ(store.rename_preset("Missing", "New").error().code, 1);
    EXPECT_EQ(store.rename_preset("Old", "Taken").error().code, 2);
    EXPECT_EQ(store.rename_preset("Old", "A:B").error().code, 3) << "its file is there, though it isn't loaded";
    ASSERT_TRUE(store.rename_preset("Old", "New"));
    ASSERT_TRUE(store.rename_preset("New", "New?"));
    ASSERT_TRUE(store.rename_preset("New?", "New*")) << "both names have the same file";
    EXPECT_EQ(store.presets[0].name, "New*");
    EXPECT_THAT(loaded_names(), ElementsAre("A/B", "New*", "Taken"));
    EXPECT_EQ(store.presets[1].adjustments.modified_groups, groups::contrast);
}

TEST_F(PresetStore, deletes) {
    for (const char* name : {"1", "2", "3"}) ASSERT_TRUE(store.save_preset(name, changed, groups::contrast));
    store.load_all();
    EXPECT_EQ(store.delete_preset("4").error().message, "Preset not found: 4");
    ASSERT_TRUE(store.delete_preset("1"));
    std::filesystem::remove(preset_file_path(store.directory, "2"));
    EXPECT_THAT(store.delete_preset("2").error().reason, HasSubstr("Preset file not found: "));
    EXPECT_EQ(store.presets.size(), 2U);
    EXPECT_THAT(loaded_names(), ElementsAre("3"));
}

TEST(PresetColors, mark_all_groups_that_presets_can_have) {
    const auto& colors = preset_bit_colors();
    for (std::size_t bit = 0; bit < colors.size(); ++bit) {
        const bool has_color = bit != 6 && bit < 22;
        EXPECT_EQ(colors[bit] >> 24, has_color ? 0xFFU : 0U) << bit;
    }
    // Oklab lightness 0.7 without colour: 0.343 in linear light.
    EXPECT_EQ(colors[17], 0xFF959595U);
}

}  // namespace
}  // namespace quillfaren::photo
