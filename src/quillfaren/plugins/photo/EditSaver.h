#pragma once

#include <map>
#include <set>

#include "quillfaren/Plugin.h"
#include "vantrel/common/Error.h"
#include "vantrel/jrs/ResRef.h"

namespace quillfaren::plugins::photo {

/// Writes a photo's sidecar file as soon as something in it has changed for good, in the background: one key may have
/// changed thousands of photos.
class EditSaver final : public Plugin {
public:
    explicit EditSaver(Application& owner);
    ~EditSaver() override;

    /// Returns when everything is in the files, or reported as an error.
    void finish();

    void update(float elapsed_seconds) override;
    void e_edit_adjusted(const std::shared_ptr<quillfaren::photo::Edit>& edit, std::uint64_t groups,
                         bool commit) override;
    void e_edit_metadata_changed(const std::shared_ptr<quillfaren::photo::Edit>& edit) override;
    void e_edit_commit(const std::shared_ptr<quillfaren::photo::Edit>& edit) override;
    void e_photo_features_changed(const std::shared_ptr<quillfaren::photo::Photo>& photo) override;
    /// The files of the folder that was open may be read again from now on.
    void e_app_sequence_changing() override { finish(); }
    void e_app_quit() override { finish(); }

private:
    using PhotoPtr = std::shared_ptr<quillfaren::photo::Photo>;

    void start_writing();
    void collect_written();
    void report_failures();

    std::set<PhotoPtr> changed_;
    std::map<PhotoPtr, vantrel::jrs::ResRef<vantrel::jrs::Signal>> being_written_;
    /// Photos that could not be saved since the last report, and the first reason.
    std::set<PhotoPtr> failed_;
    vantrel::Error first_failure_;
};

}  // namespace quillfaren::plugins::photo
