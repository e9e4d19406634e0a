#include "quillfaren/photo/EditSequence.h"

#include <spdlog/spdlog.h>

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "quillfaren/photo/photo_files.h"
#include "quillfaren/photo/sidecar.h"
#include "vantrel/common/atomic_file.h"
#include "vantrel/jrs/JobSystem.h"

namespace quillfaren::photo {
namespace {

namespace fs = std::filesystem;
using vantrel::jrs::JobSystem;

struct FolderContent {
    /// Sorted by the bytes of their paths.
    std::vector<fs::path> photos;
    std::unordered_set<std::string> sidecars;
};

vantrel::Error scan_error(const fs::path& directory, const char* message, std::error_code cause) {
    return {.context = "directory_scan",
            .message = message,
            .system_error = cause,
            .reason = fmt::format("The folder is {}.", directory.string())};
}

template <typename Iterator>
vantrel::Result<FolderContent> list_folder(const fs::path& directory, bool include_jpeg, const char* open_failure) {
    std::error_code failure;
    // The folder itself must be readable. Not so all that lie in it: a disk has its lost+found.
    const fs::directory_iterator readable(directory, failure);
    if (failure) return scan_error(directory, open_failure, failure);
    Iterator entry(directory, fs::directory_options::skip_permission_denied, failure);
    if (failure) return scan_error(directory, open_failure, failure);

    FolderContent content;
    while (entry != Iterator()) {
        if (entry->path().extension() == sidecar_extension) content.sidecars.insert(entry->path().native());
        if (is_supported_file(*entry, include_jpeg)) content.photos.push_back(entry->path());
        vantrel::remove_if_abandoned(entry->path());
        entry.increment(failure);
        if (failure) return scan_error(directory, "cannot browse files", failure);
    }
    std::ranges::sort(content.photos, {}, &fs::path::native);
    return content;
}

/// Calls `work` with each index, on this thread and on workers that have nothing else to do.
template <typename Work>
void for_each_index(JobSystem& jobs, std::size_t count, Work&& work) {
    const auto run = [](void*, int index, std::uint8_t* closure) {
        (*reinterpret_cast<Work*>(closure))(static_cast<std::size_t>(index));
        return 0;
    };
    jobs.halide_parallel_for(nullptr, run, 0, static_cast<int>(count), reinterpret_cast<std::uint8_t*>(&work));
}

std::vector<std::shared_ptr<Photo>> load_photos(const std::vector<fs::path>& paths,
                                                const std::vector<fs::path>& sidecars,
                                                const std::unordered_set<std::string>& existing_sidecars,
                                                const std::shared_ptr<ThumbnailProvider>& thumbnails, JobSystem& jobs) {
    std::vector<std::shared_ptr<Photo>> photos(paths.size());
    for_each_index(jobs, paths.size(), [&](std::size_t i) {
        photos[i] = std::make_shared<Photo>(paths[i], sidecars[i], thumbnails);
        if (existing_sidecars.contains(sidecars[i].native())) {
            photos[i]->load_sidecar(jobs);
        } else {
            photos[i]->init_without_sidecar(jobs);
        }
    });
    return photos;
}

}  // namespace

vantrel::Result<std::vector<std::shared_ptr<Photo>>> EditSequence::rescan_directory(JobSystem& jobs) {
    const auto content =
        recursive
            ? list_folder<fs::recursive_directory_iterator>(directory, include_jpeg, "cannot create recurisve iterator")
            : list_folder<fs::directory_iterator>(directory, include_jpeg, "cannot create iterator");
    if (!content) return content.error();

    std::unordered_map<std::string_view, std::shared_ptr<Photo>> known;
    for (const auto& photo : photos) known.emplace(photo->path.native(), photo);

    std::vector<std::shared_ptr<Photo>> found;
    std::vector<fs::path> new_paths;
    std::unordered_set<std::string> taken_sidecars;
    for (const auto& path : content->photos) {
        const auto same = known.find(path.native());
        if (same == known.end()) {
            new_paths.push_back(path);
            continue;
        }
        taken_sidecars.insert(same->second->sidecar_path().native());
        found.push_back(std::move(same->second));
        known.erase(same);
    }
    const auto known_count = found.size();

    const auto sidecars = choose_sidecars(new_paths, content->sidecars, std::move(taken_sidecars));
    const auto thumbnails = content->photos.empty() ? nullptr : find_thumbnail_provider(content->photos.size());
    std::ranges::move(load_photos(new_paths, sidecars, content->sidecars, thumbnails, jobs), std::back_inserter(found));
    std::ranges::sort(found, {}, [](const auto& photo) -> const std::string& { return photo->path.native(); });

    std::vector<std::shared_ptr<Photo>> vanished;
    for (const auto& photo : photos) {
        if (known.contains(photo->path.native())) vanished.push_back(photo);
    }
    photos = std::move(found);
    list_edits();
    if (!photos.empty()) {
        spdlog::info("Reloaded directory: number of matches with original photos: {}", known_count);
    }
    return vanished;
}

void EditSequence::take_over(const std::vector<std::shared_ptr<Photo>>& others) {
    bool replaced = false;
    for (const auto& other : others) {
        const auto own = find_photo(other->path);
        if (!own || own == other) continue;
        *std::ranges::find(photos, own) = other;
        replaced = true;
    }
    if (replaced) list_edits();
}

void EditSequence::list_edits() {
    edits.clear();
    edits.reserve(photos.size());
    for (const auto& photo : photos) std::ranges::move(photo->edits(), std::back_inserter(edits));
    TrackedIndices none;
    apply_filter(none);
}

std::shared_ptr<ThumbnailProvider> EditSequence::find_thumbnail_provider(std::size_t photo_count) const {
    if (recursive || !thumbnail_provider_provider) return nullptr;
    try {
        return thumbnail_provider_provider(directory, photo_count);
    } catch (const std::exception& failure) {
        spdlog::error("The photos of {} go without stored thumbnails: {}", directory.string(), failure.what());
        return nullptr;
    }
}

void EditSequence::sort_edits() {
    struct Entry {
        std::uint64_t capture_time;
        std::shared_ptr<Photo> photo;
        std::shared_ptr<Edit> edit;
    };
    std::vector<Entry> entries;
    entries.reserve(edits.size());
    for (auto& edit : edits) {
        auto photo = edit->photo();
        entries.push_back({photo->capture_time(), std::move(photo), std::move(edit)});
    }
    // Edits of one photo keep their order.
    std::ranges::stable_sort(entries, [](const Entry& a, const Entry& b) {
        if (a.capture_time != b.capture_time) return a.capture_time < b.capture_time;
        return a.photo->path.native() < b.photo->path.native();
    });
    std::ranges::transform(entries, edits.begin(), [](Entry& entry) { return std::move(entry.edit); });

    TrackedIndices none;
    apply_filter(none);
}

bool EditSequence::is_visible(const Edit& edit) const {
    const int stars = std::max<int>(edit.rating, 0);
    const unsigned rejection = edit.rejected ? show_rejected : show_not_rejected;
    return (filter_flags & rejection) != 0 && stars <= 5 && (filter_flags & show_rating(stars)) != 0;
}

void EditSequence::apply_filter(TrackedIndices& tracked) {
    struct Tracked {
        const Edit* edit;
        std::int32_t* index;
    };
    std::vector<Tracked> followed;
    for (std::size_t i = 0; i < tracked.count; ++i) {
        auto& index = tracked.index.at(i);
        if (index >= 0) followed.push_back({visible_edits.at(static_cast<std::size_t>(index)).get(), &index});
    }

    visible_edits.clear();
    visible_edits.reserve(edits.size());
    for (const auto& edit : edits) {
        for (const auto& [followed_edit, index] : followed) {
            if (followed_edit == edit.get()) *index = static_cast<std::int32_t>(visible_edits.size());
        }
        if (is_visible(*edit)) visible_edits.push_back(edit);
    }
    const auto last = static_cast<std::int32_t>(visible_edits.size()) - 1;
    for (const auto& [edit, index] : followed) *index = std::min(*index, last);
}

std::shared_ptr<Photo> EditSequence::find_photo(const fs::path& path) const {
    const auto path_of = [](const auto& photo) -> const std::string& { return photo->path.native(); };
    const auto found = std::ranges::lower_bound(photos, path.native(), {}, path_of);
    return found != photos.end() && path_of(*found) == path.native() ? *found : nullptr;
}

std::int32_t EditSequence::index_of(const Edit* edit) const {
    const auto found = std::ranges::find(visible_edits, edit, [](const auto& visible) { return visible.get(); });
    return found == visible_edits.end() ? -1 : static_cast<std::int32_t>(found - visible_edits.begin());
}

}  // namespace quillfaren::photo
