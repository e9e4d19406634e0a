#pragma once

#include <filesystem>
#include <map>
#include <nlohmann/json.hpp>
#include <set>
#include <vector>

#include "quillfaren/Plugin.h"
#include "vantrel/jrs/JobSystem.h"

namespace quillfaren {

/// Knows what must hold whenever the program has come to rest, and fails the test where it doesn't.
class Inspector final : public Plugin {
public:
    /// The photos are all that the program will get to see. Each has its sidecar under its own name, or none yet.
    Inspector(Application& owner, const std::vector<std::filesystem::path>& photos);

    /// What the user does next may change the edits that actions apply to now.
    void aim_at_targets();
    /// A change was announced that has not been committed.
    bool is_change_under_way() const { return !uncommitted_.empty(); }

    /// Tells of each of these paths where its file was until now. Empty is for a new file, or none. Until the folder is
    /// read again, what the user does goes to the photos that were there. It must find their files.
    void expect_files_from(const std::map<std::filesystem::path, std::filesystem::path>& origins);
    bool shows_old_files() const;
    /// No picture is expected of a photo that is still being copied.
    std::filesystem::path incomplete;

    void check_at_rest();
    /// Also works when the application has ended.
    void check_sidecars();

    /// The name of the one photo that can't be read.
    static constexpr const char* unreadable = "unreadable.dng";

    using EditRef = std::shared_ptr<photo::Edit>;
    void e_edit_adjusted(const EditRef& edit, std::uint64_t groups, bool commit) override;
    void e_edit_metadata_changed(const EditRef& edit) override;
    void e_edit_commit(const EditRef& edit) override;

private:
    struct OldPhoto;
    OldPhoto* find_old(const photo::Photo* photo);
    /// Another photo has the file, or the old one has it back.
    void check_arrival(OldPhoto& old, const nlohmann::json& work);
    void check_old_photos();
    /// In Develop's panel.
    bool is_mouse_on_preset() const;
    nlohmann::json read_sidecar(const std::filesystem::path& photo);
    /// After a change that must not turn the photo.
    void check_orientation(const photo::Edit& edit) const;
    void check_edits();
    bool has_picture(const photo::Edit& edit) const;
    void check_develop() const;
    void check_grid() const;
    void check_layout() const;

    struct Record {
        /// The user's work on a photo as the plugins have last heard of it, and as it was at the last rest.
        nlohmann::json announced;
        nlohmann::json at_last_rest;
        bool aimed_at = false;
    };
    std::map<std::filesystem::path, Record> records_;
    std::set<std::filesystem::path> uncommitted_;
    /// The file has left the photo's path since the photo was made.
    struct OldPhoto {
        std::weak_ptr<photo::Photo> photo;
        std::filesystem::path path;
        /// Empty when there is no file any more.
        std::filesystem::path file;
        /// What was saved before, and what the plugins have heard of since.
        nlohmann::json saved;
        nlohmann::json announced;

        /// Work goes along to other names and folders.
        bool has_news() const { return announced != saved && !file.empty(); }
    };
    std::vector<OldPhoto> old_photos_;
    /// Photos want one when they are loaded.
    vantrel::jrs::JobSystem jobs_{0};
};

}  // namespace quillfaren
