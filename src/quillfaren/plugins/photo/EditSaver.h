#pragma once

#include <set>
#include <string>

#include "quillfaren/Plugin.h"
#include "vantrel/common/Error.h"

namespace quillfaren::plugins::photo {

/// Writes a photo's sidecar file as soon as something in it has changed for good.
class EditSaver final : public Plugin {
public:
    explicit EditSaver(Application& owner);

    void update(float elapsed_seconds) override;
    void e_edit_adjusted(const std::shared_ptr<quillfaren::photo::Edit>& edit, std::uint64_t groups,
                         bool commit) override;
    void e_edit_metadata_changed(const std::shared_ptr<quillfaren::photo::Edit>& edit) override;
    void e_edit_commit(const std::shared_ptr<quillfaren::photo::Edit>& edit) override;
    void e_photo_features_changed(const std::shared_ptr<quillfaren::photo::Photo>& photo) override;

private:
    void save_photo(quillfaren::photo::Photo& photo);

    /// Photos that could not be saved since the last report, with the first reason.
    std::set<std::string> failed_;
    vantrel::Error first_failure_;
};

}  // namespace quillfaren::plugins::photo
