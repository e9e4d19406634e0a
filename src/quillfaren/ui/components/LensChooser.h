#pragma once

#include <cstdint>
#include <functional>

namespace quillfaren {

struct LensFunCamera;
struct LensFunDatabase;
struct LensFunLens;
struct LensFunMount;
struct LensSearchResult;
namespace photo {
class Photo;
}

namespace ui::components {

class AdjustmentsPanel;

/// Fills the lens lists of the adjustments panel: those that fit the photo, and all of them by mount and maker. Main
/// thread only.
class LensChooser {
public:
    explicit LensChooser(AdjustmentsPanel& panel);
    LensChooser(const LensChooser&) = delete;
    LensChooser& operator=(const LensChooser&) = delete;

    /// The database must live as long as this object. Without it the lists stay empty.
    void set_database(const LensFunDatabase& database);

    /// Empties the lists and forgets the database.
    void clear();
    /// Null while the lists are empty.
    const LensFunDatabase* database() const { return database_; }

    /// Shows the lenses found for a photo, and selects `chosen`; null for the best one.
    void show(const LensSearchResult& found, const LensFunLens* chosen);
    /// The selected lens; null for none.
    const LensFunLens* lens() const;
    /// Makes those corrections fainter for which the lens has no measurements.
    void mark_corrections() const;

    /// The user chose another lens.
    std::function<void()> on_choose;

private:
    void add_candidates(const LensSearchResult& found);
    void refresh_makers();
    void refresh_models();
    const LensFunMount* selected_mount() const;
    void filter_changed(bool mount_changed);

    AdjustmentsPanel& panel_;
    const LensFunDatabase* database_ = nullptr;
};

/// The lens that was chosen for a photo; null when there is none or the database doesn't know it. The photo keeps only
/// its name: among several of that name it is the one whose measurements gave the photo's correction.
const LensFunLens* find_chosen_lens(const LensFunDatabase& database, photo::Photo& photo, const LensFunCamera* camera);

}  // namespace ui::components
}  // namespace quillfaren
