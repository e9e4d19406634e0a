#pragma once

#include <filesystem>
#include <span>
#include <string>

#include "sample_photos/Camera.h"

namespace sample_photos {

/// One photo of the sample folder.
struct SamplePhoto {
    int number;
    const char* description;
    const char* date_time;
    Shot shot;

    std::string file_name() const;
};

std::span<const SamplePhoto> photos();

/// Draws the photos on all processors, into a folder that is made if missing. Files that are there stay as they are.
/// `progress` is called before each photo, one call at a time.
vantrel::Result<void> write_photos(const std::filesystem::path& folder, void (*progress)(const std::string& file_name));

}  // namespace sample_photos
