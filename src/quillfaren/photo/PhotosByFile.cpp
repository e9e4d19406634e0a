#include "quillfaren/photo/PhotosByFile.h"

#include <ranges>

namespace quillfaren::photo {
namespace {

/// After a photo was deleted, a new file may get its inode. Photos of a burst also have the same time, and often the
/// same size: then only the pictures tell them apart, if both were read.
bool is_other_picture(const Photo& a, const Photo& b) {
    const auto picture = a.file()->picture(), other = b.file()->picture();
    return picture != 0 && other != 0 && picture != other;
}

}  // namespace

PhotosByFile::PhotosByFile(std::span<const std::shared_ptr<Photo>> photos) {
    for (const auto& photo : photos) {
        if (const auto stamp = photo->file()->stamp()) by_inode_.emplace(stamp->inode, photo);
    }
}

std::vector<std::shared_ptr<Photo>> PhotosByFile::other_names_of(const Photo& photo) const {
    std::vector<std::shared_ptr<Photo>> found;
    const auto stamp = photo.file()->stamp();
    if (!stamp) return found;
    const auto [begin, end] = by_inode_.equal_range(stamp->inode);
    for (const auto& other : std::ranges::subrange(begin, end) | std::views::values) {
        if (other->path != photo.path && other->file()->stamp() == stamp && !is_other_picture(*other, photo))
            found.push_back(other);
    }
    return found;
}

}  // namespace quillfaren::photo
