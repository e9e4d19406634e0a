#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <unordered_map>
#include <vector>

#include "quillfaren/photo/Photo.h"

namespace quillfaren::photo {

/// Finds photos that stand for one file, which may have several names: one after the other or, as links, at once.
class PhotosByFile {
public:
    explicit PhotosByFile(std::span<const std::shared_ptr<Photo>> photos);

    /// Asks no disk: the files are those that were known when this was made.
    std::vector<std::shared_ptr<Photo>> other_names_of(const Photo& photo) const;

private:
    std::unordered_multimap<std::uint64_t, std::shared_ptr<Photo>> by_inode_;
};

}  // namespace quillfaren::photo
