#pragma once

#include <filesystem>
#include <memory>
#include <optional>

#include "quillfaren/photo/EditSequence.h"

namespace quillfaren::photo {

/// What a path given by the user leads to.
struct DirectoryScanResult {
    /// The folder itself or the folder of the given file; empty when the path leads nowhere.
    std::filesystem::path directory;
    bool recursive = false;
    /// The folder's photos, or only some of them when it is large, see EditSequence::begin_scan; null after a failure.
    std::shared_ptr<EditSequence> sequence;
    /// The first edit of the given photo; null when the path was no photo of the folder.
    std::shared_ptr<Edit> edit_to_open;
    /// The given file, when it was no photo of the folder.
    std::filesystem::path other_file;
    std::optional<vantrel::Error> error;
};

/// Scans the folder at `path`, or the folder that holds the file at `path`. Reads a disk. Any thread.
DirectoryScanResult prepare_open_file(const std::filesystem::path& path, bool recursive, bool include_jpeg,
                                      EditSequence::thumbnail_provider_provider_t thumbnail_provider_provider,
                                      vantrel::jrs::JobSystem& jobs);

}  // namespace quillfaren::photo
