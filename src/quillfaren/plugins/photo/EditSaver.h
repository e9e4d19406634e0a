#pragma once

#include <cstdint>
#include <filesystem>
#include <set>
#include <string>
#include <vector>

#include "quillfaren/Plugin.h"

namespace kiv {
class Popup;
}

namespace quillfaren::plugins::photo {

/// Has a photo saved as soon as something in it has changed for good, see photo::SaveQueue, and tells the user what
/// that has come to. Announcing a change on the bus is all that others have to do.
class EditSaver final : public Plugin {
public:
    using PhotoPtr = std::shared_ptr<quillfaren::photo::Photo>;
    using EditPtr = std::shared_ptr<quillfaren::photo::Edit>;

    explicit EditSaver(Application& owner);

    void update(float elapsed_seconds) override;
    void e_edit_adjusted(const EditPtr& edit, std::uint64_t groups, bool commit) override;
    void e_edit_metadata_changed(const EditPtr& edit) override;
    void e_edit_commit(const EditPtr& edit) override;
    void e_photo_rewritten(const PhotoPtr& photo) override;
    void e_photo_features_changed(const PhotoPtr& photo) override;
    void e_app_sequence_changing() override;
    void e_app_quit() override;

private:
    void save(const EditPtr& edit);
    void take_saved();
    /// Names all photos that the toolbar counts, in place of what is still in sight.
    void report_failures();
    void report_copies();

    /// By the user, who hears of it when they can't be saved.
    std::set<PhotoPtr> changed_;
    std::uint64_t last_change_ms_ = 0;
    /// Nothing could be saved in them, and the user knows.
    std::set<std::filesystem::path> reported_folders_;
    /// What was displaced in the user's name, and isn't reported yet.
    std::vector<std::string> copies_;
    /// Null when none are in sight.
    kiv::Popup* news_of_failures_ = nullptr;
    std::string reported_;
};

}  // namespace quillfaren::plugins::photo
