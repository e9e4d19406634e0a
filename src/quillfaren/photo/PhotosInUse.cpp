#include "quillfaren/photo/PhotosInUse.h"

#include <algorithm>
#include <ranges>

#include "quillfaren/photo/Photo.h"

namespace quillfaren::photo {

bool PhotosInUse::unify(std::vector<std::shared_ptr<Photo>>& photos) {
    std::erase_if(photos_, [](const auto& entry) { return entry.second.expired(); });
    std::unordered_map<std::uint64_t, std::shared_ptr<Photo>> known_by_inode;
    for (const auto& entry : photos_) {
        auto known = entry.second.lock();
        if (const auto stamp = known ? known->file()->stamp() : std::nullopt)
            known_by_inode[stamp->inode] = std::move(known);
    }
    const auto find_earlier_name = [&](const Photo& photo) -> std::shared_ptr<Photo> {
        const auto stamp = photo.file()->stamp();
        const auto found = stamp ? known_by_inode.find(stamp->inode) : known_by_inode.end();
        if (found == known_by_inode.end() || !found->second->file()->was_renamed_to(*photo.file())) return nullptr;
        return found->second;
    };
    bool replaced = false;
    for (auto& photo : photos) {
        const auto [begin, end] = photos_.equal_range(photo->path.native());
        const std::ranges::subrange candidates(begin, end);
        const auto is_photo = [&](const auto& entry) { return entry.second.lock() == photo; };
        if (std::ranges::any_of(candidates, is_photo)) continue;
        std::shared_ptr<Photo> same;
        if (const auto earlier = find_earlier_name(*photo)) {
            photo->inherit(*earlier);
        } else {
            for (const auto& entry : candidates) {
                const auto known = entry.second.lock();
                if (known && !same && known->stays(*photo)) same = known;
            }
        }
        if (!same) {
            photos_.emplace(photo->path.native(), photo);
        } else {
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
