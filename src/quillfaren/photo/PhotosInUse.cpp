#include "quillfaren/photo/PhotosInUse.h"

#include <algorithm>
#include <ranges>

#include "quillfaren/photo/Photo.h"

namespace quillfaren::photo {

bool PhotosInUse::unify(std::vector<std::shared_ptr<Photo>>& photos) {
    std::erase_if(photos_, [](const auto& entry) { return entry.second.expired(); });
    bool replaced = false;
    for (auto& photo : photos) {
        std::shared_ptr<Photo> same;
        const auto [begin, end] = photos_.equal_range(photo->path.native());
        for (const auto& entry : std::ranges::subrange(begin, end)) {
            const auto known = entry.second.lock();
            if (known == photo || (known && !same && known->stays(*photo))) same = known;
        }
        if (!same) {
            photos_.emplace(photo->path.native(), photo);
        } else if (same != photo) {
            same->catch_up(*photo);
            photo = std::move(same);
            replaced = true;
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
