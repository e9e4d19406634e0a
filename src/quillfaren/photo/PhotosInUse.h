#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

namespace quillfaren::photo {

class Photo;

/// Finds the one Photo of each file, as long as anybody holds it. Main thread only.
///
/// Some jobs go on with photos whose folder was closed. When it is opened again, they and the user must mean the same
/// objects: of two for one file, each would save without what the other has.
class PhotosInUse {
public:
    /// Replaces those whose file has a Photo already by that one, which catches up with the sidecar, and remembers the
    /// others. A file that has got another name takes the work along that couldn't be saved since. Tells whether it
    /// replaced any.
    bool unify(std::vector<std::shared_ptr<Photo>>& photos);

    /// To be held from before a folder is read until its photos are unified: one that is saved and dropped in between
    /// would be ahead of what was read.
    std::vector<std::shared_ptr<const Photo>> hold() const;

private:
    /// By their paths. Several files may have had the same one, and come back.
    std::unordered_multimap<std::string, std::weak_ptr<Photo>> photos_;
};

}  // namespace quillfaren::photo
