#include "quillfaren/plugins/photo/EditSaver.h"

#include <fmt/format.h>

#include <utility>

#include "quillfaren/Application.h"
#include "quillfaren/photo/Photo.h"

namespace quillfaren::plugins::photo {

using quillfaren::photo::Edit;
using quillfaren::photo::Photo;

EditSaver::EditSaver(Application& owner) : Plugin(owner, "EditSaver") {
    event_mask = edit_events | photo_feature_events;
}

void EditSaver::save_photo(Photo& photo) {
    if (const auto saved = photo.save_sidecar(); !saved) {
        if (failed_.empty()) first_failure_ = saved.error();
        failed_.insert(photo.path.filename().string());
    }
}

void EditSaver::update(float /*elapsed_seconds*/) {
    if (failed_.empty()) return;
    // One key press may have changed hundreds of photos in a folder that can't be written.
    auto failure = std::exchange(first_failure_, {});
    if (failed_.size() > 1)
        failure.message += fmt::format("\n{} other photos could not be saved either.", failed_.size() - 1);
    failed_.clear();
    application.report_error(failure, {});
}

void EditSaver::e_edit_adjusted(const std::shared_ptr<Edit>& edit, std::uint64_t /*groups*/, bool commit) {
    if (commit) save_photo(*edit->photo());
}
void EditSaver::e_edit_metadata_changed(const std::shared_ptr<Edit>& edit) { save_photo(*edit->photo()); }
void EditSaver::e_edit_commit(const std::shared_ptr<Edit>& edit) { save_photo(*edit->photo()); }
void EditSaver::e_photo_features_changed(const std::shared_ptr<Photo>& photo) { save_photo(*photo); }

}  // namespace quillfaren::plugins::photo
