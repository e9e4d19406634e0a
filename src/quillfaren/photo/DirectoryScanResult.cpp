#include "quillfaren/photo/DirectoryScanResult.h"

#include <spdlog/spdlog.h>

namespace quillfaren::photo {

namespace fs = std::filesystem;

DirectoryScanResult prepare_open_file(const fs::path& path, bool recursive, bool include_jpeg,
                                      EditSequence::thumbnail_provider_provider_t thumbnail_provider_provider,
                                      vantrel::jrs::JobSystem& jobs) {
    DirectoryScanResult result;
    result.recursive = recursive;
    const auto fail = [&](const char* reason, int code, std::string message) {
        spdlog::error("Cannot open {} as an image or folder. Reason: {}", path.string(), reason);
        result.sequence.reset();
        result.error =
            vantrel::Error{.context = "filesystem", .message = std::move(message), .code = code, .reason = reason};
        return result;
    };

    try {
        const auto resolved = fs::canonical(path);
        const bool is_file = fs::is_regular_file(resolved);
        result.directory = is_file ? resolved.parent_path() : resolved;

        result.sequence = std::make_shared<EditSequence>();
        auto& sequence = *result.sequence;
        sequence.directory = result.directory;
        sequence.recursive = recursive;
        sequence.include_jpeg = include_jpeg;
        sequence.thumbnail_provider_provider = std::move(thumbnail_provider_provider);
        if (const auto scanned = sequence.begin_scan(jobs, is_file ? resolved : fs::path()); !scanned) {
            result.sequence.reset();
            result.error = scanned.error();
            return result;
        }
        if (sequence.photos.empty()) {
            spdlog::warn("No compatible RAW image files found in {}.", result.directory.string());
        }
        if (!is_file) return result;

        if (const auto photo = sequence.find_photo(resolved)) {
            result.edit_to_open = photo->first_edit();
        } else {
            result.other_file = resolved;
            spdlog::warn("File {} is not in the {} edit sequence: is this a RAW file?", resolved.string(),
                         result.directory.string());
        }
        return result;
    } catch (const fs::filesystem_error& failure) {
        return fail(failure.what(), failure.code().value(), failure.code().message());
    } catch (const std::exception& failure) {
        return fail(failure.what(), 0, "The folder cannot be opened.");
    }
}

}  // namespace quillfaren::photo
