#include "quillfaren/plugins/ui/GridPhotoPrioritizer.h"

#include <cmath>

#include "kiv/Scroller.h"
#include "quillfaren/Application.h"
#include "quillfaren/photo/EditSequence.h"
#include "quillfaren/ui/MainWindow.h"
#include "quillfaren/ui/workspaces/GridWorkspace.h"

namespace quillfaren::plugins::ui {
namespace {

using quillfaren::photo::Edit;

/// What a star adds: as much as 20 places in the Grid.
constexpr int rating_bonus = 200;
/// The photo under the cursor comes before all others.
constexpr int cursor_bonus = 20000;
/// Scrolling by less changes nothing.
constexpr float scroll_step = 50;

void set_priority(Edit& edit, int priority) {
    edit.priorities[Edit::GRID_SLOT] = priority;
    edit.photo()->priorities[Edit::GRID_SLOT] = priority;
}

}  // namespace

GridPhotoPrioritizer::GridPhotoPrioritizer(Application& owner) : Plugin(owner, "GridPhotoPrioritizer") {
    event_mask = application_events | layout_events | grid_events;
}

void GridPhotoPrioritizer::e_grid_cursor_changed(int index) {
    const auto& grid = application.main_window().grid_workspace();
    const auto edit = index < 0 ? nullptr : grid.photo_tile(index).edit;
    if (!edit || edit == cursor_edit_) return;
    set_priority(*edit, edit->priorities[Edit::GRID_SLOT] + cursor_bonus);
    if (cursor_edit_) set_priority(*cursor_edit_, cursor_edit_->priorities[Edit::GRID_SLOT] - cursor_bonus);
    cursor_edit_ = edit;
}

void GridPhotoPrioritizer::e_grid_scrolled() {
    const float offset = application.main_window().grid_workspace().photo_scroller->get_content_offset().y;
    if (std::abs(offset - scroll_offset_) > scroll_step) prioritize();
}

void GridPhotoPrioritizer::prioritize() {
    const auto& grid = application.main_window().grid_workspace();
    const auto& sequence = application.sequence();
    if (!sequence) return;
    scroll_offset_ = grid.photo_scroller->get_content_offset().y;

    const auto& edits = sequence->visible_edits;
    if (edits.size() < sequence->edits.size()) {
        for (const auto& edit : sequence->edits) set_priority(*edit, 0);
    }
    auto [first, last] = grid.photo_masonry->visible_tile_range();
    if (first > last) first = 0, last = static_cast<int>(edits.size()) - 1;
    const int columns = grid.photo_masonry->num_columns();
    for (int i = 0; i < static_cast<int>(edits.size()); ++i) {
        Edit& edit = *edits[static_cast<std::size_t>(i)];
        set_priority(edit, grid_priority(i, first, last, columns) + rating_bonus * edit.rating +
                               (&edit == cursor_edit_.get() ? cursor_bonus : 0));
    }
}

}  // namespace quillfaren::plugins::ui
