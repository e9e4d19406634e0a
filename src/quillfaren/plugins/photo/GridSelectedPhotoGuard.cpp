#include "quillfaren/plugins/photo/GridSelectedPhotoGuard.h"

#include "quillfaren/Application.h"
#include "quillfaren/photo/Photo.h"
#include "quillfaren/ui/MainWindow.h"
#include "quillfaren/ui/workspaces/GridWorkspace.h"

namespace quillfaren::plugins::photo {

GridSelectedPhotoGuard::GridSelectedPhotoGuard(Application& owner) : Plugin(owner, "GridSelectedPhotoGuard") {
    event_mask = application_events | job_events | edit_events | grid_events;
}

void GridSelectedPhotoGuard::e_grid_cursor_changed(int /*index*/) {
    const auto edit = application.main_window().grid_workspace().focussed_edit();
    guard(edit ? edit->photo() : nullptr);
}

void GridSelectedPhotoGuard::e_job_status_changed(const std::shared_ptr<vantrel::jrs::Job>& /*job*/) {
    if (guarded_photo_ && !guarded_frame_) guarded_frame_ = guarded_photo_->open_data_frame();
}

void GridSelectedPhotoGuard::guard(std::shared_ptr<quillfaren::photo::Photo> photo) {
    guarded_frame_ = photo ? photo->open_data_frame() : nullptr;
    guarded_photo_ = std::move(photo);
}

}  // namespace quillfaren::plugins::photo
