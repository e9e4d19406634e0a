#include "quillfaren/photo/PhotosInUse.h"

#include "quillfaren/photo/Photo.h"

namespace quillfaren::photo {

bool PhotosInUse::unify(std::vector<std::shared_ptr<Photo>>& photos) {
    std::erase_if(photos_, [](const auto& entry) { return entry.second.expired(); });
    bool replaced = false;
    for (auto& photo : photos) {
        auto& known = photos_[photo->path.native()];
        if (auto same = known.lock()) {
            replaced |= same != photo;
            photo = std::move(same);
        } else {
            known = photo;
        }
    }
    return replaced;
}

std::vector<std::shared_ptr<const Photo>> PhotosInUse::hold() const {
    std::vector<std::shared_ptr<const Photo>> held;
    for (const auto& [path, photo] : photos_) {
        if (auto alive = photo.lock()) held.push_back(std::move(alive));
    }
    return held;
}

}  // namespace quillfaren::photo
