#pragma once

#include <memory>
#include <vector>

#include "quillfaren/Plugin.h"
#include "quillfaren/photo/Photo.h"
#include "quillfaren/rendering/Handles.h"
#include "quillfaren/settings/Setting.h"

namespace quillfaren::plugins::photo {

/// Keeps the photos before and after the one in Develop open, the nearest two on the GPU as well.
///
/// A job that has begun can't be interrupted. So nothing starts until Develop shows its picture, and then one photo at
/// a time: whichever the user turns to finds idle workers and a free place among the photos being decoded.
class PhotoPreloader final : public Plugin {
public:
    explicit PhotoPreloader(Application& owner);

    void update(float elapsed_seconds) override;
    void e_develop_edit_changing(const std::shared_ptr<quillfaren::photo::Edit>& edit) override;
    void e_develop_image_updated() override { is_picture_shown_ = true; }
    void e_photo_rewritten(const std::shared_ptr<quillfaren::photo::Photo>& photo) override;
    void e_photos_closing() override;
    void e_workspace_changed(int /*old_type*/, int /*new_type*/) override { plan(); }
    void e_app_sequence_changed() override;
    void e_app_sequence_grown() override { plan(); }
    void e_setting_changed(const Setting& setting) override;

    /// Call it when the compute device has no room for an image. Closes the other photos if the one in Develop is still
    /// being opened. Otherwise the image belongs to one of the others, and the processor has made it.
    void make_room();
    /// Closes the photo that is wanted least. False when only the one in Develop is left.
    bool forget_farthest();
    /// While paused it opens none.
    void set_paused(bool paused) { is_paused_ = paused; }

    IntSetting num_next{"photo_preloader_num_next", 2, 0, 10};
    IntSetting num_previous{"photo_preloader_num_previous", 1, 0, 10};

private:
    struct Wanted {
        std::shared_ptr<quillfaren::photo::Edit> edit;
        /// Steps through the sequence from the edit in Develop.
        int offset = 0;
        /// Both are empty until it is this one's turn.
        quillfaren::photo::ExifRef exif{};
        EditPrepareHandle handle{};
    };

    /// Decides anew which photos are wanted, and how urgently. Those that stay wanted stay open.
    void plan();
    std::vector<Wanted> edits_around(const std::shared_ptr<quillfaren::photo::Edit>& shown) const;
    void withdraw_priorities();
    void prepare(Wanted& wanted);

    /// The most urgent first. That is the photo in Develop, whose textures are used again when it becomes a neighbour.
    std::vector<Wanted> wanted_;
    bool is_picture_shown_ = false;
    bool is_paused_ = false;
};

}  // namespace quillfaren::plugins::photo
