#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <string>

#include "quillfaren/photo/LoadPriorities.h"
#include "quillfaren/photo/WeakCache.h"
#include "vantrel/adjustments/AdjustmentsModel.h"
#include "vantrel/common/InstanceTracker.h"

namespace vantrel {
struct EngineFrame;
namespace gpu {
class Texture;
}
}  // namespace vantrel

namespace quillfaren::photo {

class Photo;

/// What an edit is rendered for.
enum class Intent : std::uint8_t { DEVELOP = 0, FULL_RESOLUTION = 1, THUMBNAIL = 2, PREVIEW = 3 };

/// Thumbnails are drawn from a photo at an eighth of its size.
constexpr int thumbnail_lod = 3;

/// What renders of an edit for one intent share as long as somebody holds it.
struct RenderSlot {
    /// As the intent.
    const char* name;
    Intent intent;
    /// The finest level of detail that the next render uses.
    int first_lod = 0;
    WeakCache<vantrel::gpu::Texture> texture{};
    WeakCache<vantrel::EngineFrame> frame{};
};

/// One way to develop a photo, with its rating.
///
/// The edits that a photo's sidecar file keeps come from Photo::edits(). Whoever holds one of them keeps the photo, and
/// with it all its edits. Main thread only, except for priorities and render slots.
class Edit : public LoadPriorities, public vantrel::InstanceTracker<Edit> {
public:
    /// An edit of its own that no file keeps, such as the preview of a preset. Holds the photo.
    explicit Edit(std::shared_ptr<Photo> photo);
    /// The same with a name of its own.
    Edit(std::shared_ptr<Photo> photo, std::string edit_name);
    Edit(const Edit&) = delete;
    Edit& operator=(const Edit&) = delete;

    std::shared_ptr<Photo> photo() const;

    /// Never null. A render reads the settings on the main thread, but some frames after it was asked for: who wants to
    /// see those of now gives it a copy.
    std::shared_ptr<vantrel::AdjustmentsModel> adjustments = std::make_shared<vantrel::AdjustmentsModel>();
    /// Stars, 0 to 5.
    std::int8_t rating = 0;
    bool rejected = false;
    /// What the automatic edit expects of itself, 0 to 1; negative when it hasn't run. Not stored.
    float edit_quality = -1;
    /// The photo's file name, or that of the preset.
    const std::string name;

    std::array<RenderSlot, 4> intent_slots{{{"DEVELOP", Intent::DEVELOP},
                                            {"FULL_RESOLUTION", Intent::FULL_RESOLUTION},
                                            {"THUMBNAIL", Intent::THUMBNAIL, thumbnail_lod},
                                            {"PREVIEW", Intent::PREVIEW}}};
    RenderSlot& intent_slot(Intent intent) { return intent_slots[static_cast<std::size_t>(intent)]; }

    /// The EXIF orientation code to show, see Photo::orientation.
    std::int32_t orientation() const;
    bool knows_orientation() const;
    /// Turns the photo, and with it all its edits.
    void turn_to(std::int32_t orientation);

    /// The settings in the form in which they go to other photos, as a copy or a preset: gradients lie as in the
    /// upright picture, and the orientation is the one that the user gave the photo, if any.
    vantrel::AdjustmentsModel portable_settings() const;
    /// Takes such settings of these groups over. A given orientation becomes the photo's, and so that of all its edits.
    void take_over(const vantrel::AdjustmentsModel& portable, std::uint64_t groups);
    /// Does the same with settings to be tried on this photo.
    void lay_over(vantrel::AdjustmentsModel& tried, const vantrel::AdjustmentsModel& portable,
                  std::uint64_t groups) const;

    /// To be called after changes to these groups: those whose settings are the defaults, or the photo's own white,
    /// count as unmodified, and the others as modified.
    void mark_changes(std::uint64_t groups);

    /// The chromaticity of the light that the camera saw; none while the photo's colours are not known yet.
    std::optional<Eigen::Vector2d> white_as_shot() const;
    /// Fills in the photo's own white where the adjustments ask for it. False when the photo's colours are not known
    /// yet: ask again later.
    bool fill_as_shot_white_balance(vantrel::AdjustmentsModel& target) const;

    /// An element of "edits" in the sidecar file.
    nlohmann::json to_json() const;
    /// Takes over what it can read. False when that was not everything.
    bool load_json(const nlohmann::json& json);

private:
    friend class Photo;
    /// For the photo's own list: the photo holds the edit, not the other way round.
    explicit Edit(Photo& photo);

    Photo* const photo_;
    const std::shared_ptr<Photo> held_photo_;
};

/// They lie otherwise in a photo that stands on its side.
bool has_gradients(const vantrel::AdjustmentsModel& settings);

}  // namespace quillfaren::photo
