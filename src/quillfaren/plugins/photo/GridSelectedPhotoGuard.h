#pragma once

#include <memory>

#include "quillfaren/Plugin.h"

namespace vantrel {
struct EngineDataFrame;
}

namespace quillfaren::plugins::photo {

/// Keeps the photo under the Grid's cursor open in the engine once somebody has opened it. Opens nothing itself.
class GridSelectedPhotoGuard final : public Plugin {
public:
    explicit GridSelectedPhotoGuard(Application& owner);

    void e_grid_cursor_changed(int index) override;
    void e_job_status_changed(const std::shared_ptr<vantrel::jrs::Job>& job) override;
    void e_photo_rewritten(const std::shared_ptr<quillfaren::photo::Photo>& photo) override {
        if (photo == guarded_photo_) guarded_frame_.reset();
    }
    void e_app_sequence_changed() override { guard(nullptr); }

private:
    void guard(std::shared_ptr<quillfaren::photo::Photo> photo);

    std::shared_ptr<vantrel::EngineDataFrame> guarded_frame_;
    std::shared_ptr<quillfaren::photo::Photo> guarded_photo_;
};

}  // namespace quillfaren::plugins::photo
