#include "quillfaren/plugins/photo/PhotoCacher.h"

#include <algorithm>

#include "quillfaren/Application.h"
#include "quillfaren/photo/Photo.h"
#include "quillfaren/settings/ApplicationSettings.h"
#include "vantrel/datasource/photo_memory.h"

namespace quillfaren::plugins::photo {
namespace {

template <typename Handle>
void shorten(std::vector<Handle>& trail, int length) {
    const auto excess = std::ssize(trail) - length;
    if (excess > 0) trail.erase(trail.begin(), trail.begin() + excess);
}

int length_in(const IntSetting& setting) { return std::clamp(setting.get(), setting.min, setting.max); }

}  // namespace

PhotoCacher::PhotoCacher(Application& owner) : Plugin(owner, "PhotoCacher") {
    event_mask = application_events | edit_events | develop_events;
    edit_trail_length.help =
        "Sets the number of edits you most recently visited to keep loaded and ready for fast interaction. This is "
        "useful when dealing with pictures you are comparing and going back and forth between, which are not close to "
        "each other. Also useful to allow you to briefly go check out a different photo and then going back to where "
        "you were quickly.\n\nIncreasing this number will make Quillfaren use more memory (RAM) in exchange for a "
        "faster experience as described above. It is recommended to set this value anywhere between 0 and 3.";
    photo_trail_length.help = "See " + edit_trail_length.display_name + " for an explanation.";
    for (IntSetting* const setting : {&edit_trail_length, &photo_trail_length}) {
        setting->icon = "\U000F006D";
        setting->tags = Setting::performance;
        owner.settings().add_setting(*setting);
    }
}

void PhotoCacher::e_develop_edit_changed(const std::shared_ptr<quillfaren::photo::Edit>& edit) {
    if (!edit) return forget_all();
    auto prepared = application.prepare_edit(edit, quillfaren::photo::Intent::DEVELOP, 0);
    const auto is_dispensable = [&](const EditFrameHandle& other) {
        return other.data_frame == prepared.frame.data_frame ||
               vantrel::ds::takes_much_memory(other.data_frame->color_info.value_if_ready());
    };
    std::erase_if(photo_trail_, is_dispensable);
    std::erase_if(edit_trail_, [&](const EditPrepareHandle& other) { return is_dispensable(other.frame); });
    photo_trail_.push_back(prepared.frame);
    edit_trail_.push_back(std::move(prepared));
    shorten_trails();
}

void PhotoCacher::e_photo_rewritten(const std::shared_ptr<quillfaren::photo::Photo>& photo) {
    const auto is_of_photo = [&](const EditFrameHandle& handle) {
        return handle.data_frame->source.path == photo->path;
    };
    std::erase_if(photo_trail_, is_of_photo);
    std::erase_if(edit_trail_, [&](const EditPrepareHandle& handle) { return is_of_photo(handle.frame); });
}

bool PhotoCacher::forget_oldest() {
    const std::size_t length = std::max(edit_trail_.size(), photo_trail_.size());
    if (length == 0) return false;
    if (edit_trail_.size() == length) edit_trail_.erase(edit_trail_.begin());
    if (photo_trail_.size() == length) photo_trail_.erase(photo_trail_.begin());
    return true;
}

void PhotoCacher::forget_all() {
    edit_trail_.clear();
    photo_trail_.clear();
}

void PhotoCacher::shorten_trails() {
    shorten(edit_trail_, length_in(edit_trail_length));
    shorten(photo_trail_, length_in(photo_trail_length));
}

void PhotoCacher::make_room() {
    shorten(edit_trail_, 1);
    shorten(photo_trail_, 1);
}

}  // namespace quillfaren::plugins::photo
