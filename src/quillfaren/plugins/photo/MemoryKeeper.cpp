#include "quillfaren/plugins/photo/MemoryKeeper.h"

#include <SDL3/SDL_events.h>
#include <SDL3/SDL_timer.h>
#include <spdlog/spdlog.h>

#include <utility>

#include "quillfaren/Application.h"
#include "quillfaren/WorkspaceType.h"
#include "quillfaren/desktop/WindowSystem.h"
#include "quillfaren/export/Exporter.h"
#include "quillfaren/plugins/photo/PhotoCacher.h"
#include "quillfaren/plugins/photo/PhotoPreloader.h"
#include "quillfaren/plugins/ui/Develop.h"
#include "quillfaren/rendering/EditRenderer.h"
#include "quillfaren/ui/MainWindow.h"
#include "quillfaren/ui/workspaces/DevelopWorkspace.h"
#include "vantrel/common/large_memory.h"

namespace quillfaren::plugins::photo {
namespace {

/// Who only looks something up in the Grid finds Develop as it was.
constexpr std::uint32_t rest_after_ms = 30'000;

}  // namespace

MemoryKeeper::MemoryKeeper(Application& owner) : Plugin(owner, "MemoryKeeper") {
    event_mask = layout_events | develop_events | other_input;
}

bool MemoryKeeper::close_one() const {
    return application.find_plugin<PhotoCacher>()->forget_oldest() ||
           application.find_plugin<PhotoPreloader>()->forget_farthest();
}

void MemoryKeeper::update(float /*elapsed_seconds*/) {
    vantrel::MemoryBudget& memory = application.edit_renderer().memory();
    while ((memory.is_anyone_waiting() || !memory.fits(0)) && close_one()) continue;
    // What was closed before may still be kept for the next image.
    if (!memory.fits(0)) vantrel::lma_trim();
    if (const auto turn = memory.hopeless_export()) {
        using Turn = vantrel::MemoryBudget::Turn;
        turn == Turn::export_in_work ? memory.refuse_hopeless_export() : give_way_to_export();
    }
    if (!rest_due_ms_ || SDL_GetTicks() < *rest_due_ms_) return;
    rest_due_ms_.reset();
    application.find_plugin<PhotoPreloader>()->set_paused(true);
    while (close_one()) continue;
    vantrel::lma_trim();
}

void MemoryKeeper::give_way_to_export() {
    auto& develop = application.main_window().develop_workspace();
    if (!develop.edit()) return;
    if (!application.in_develop_workspace()) return develop.set_edit(nullptr);
    const auto photo = develop.edit()->photo();
    const auto frame = photo->open_data_frame();
    if (!is_picture_shown_ || !frame || !frame->lods[0].lock().value_if_ready()) return;
    is_picture_shown_ = false;
    // It doesn't fit in alone either.
    const auto exports_left = application.exporter().unfinished_count();
    way_count_ = exports_left == std::exchange(exports_left_, exports_left) ? way_count_ + 1 : 0;
    if (way_count_ > 3) return application.edit_renderer().memory().refuse_hopeless_export();
    spdlog::info("{} is closed for an export, and opened again after it.", photo->path.string());
    develop.prepare_handle.reset();
    application.find_plugin<ui::Develop>()->call_render_off();
    application.find_plugin<PhotoPreloader>()->e_photo_rewritten(photo);
    application.find_plugin<PhotoCacher>()->e_photo_rewritten(photo);
    // It waits for its turn, and its picture stays on screen.
    develop.reopen_photo();
}

void MemoryKeeper::e_workspace_changed(int /*old_type*/, int new_type) {
    new_type == develop_workspace ? end_rest() : begin_rest();
}

bool MemoryKeeper::input_event(const SDL_Event& event) {
    if (event.type == SDL_EVENT_WINDOW_MINIMIZED) begin_rest();
    if (event.type == SDL_EVENT_WINDOW_RESTORED && application.in_develop_workspace()) end_rest();
    return false;
}

void MemoryKeeper::begin_rest() {
    rest_due_ms_ = SDL_GetTicks() + rest_after_ms;
    wake_main_loop_after(rest_after_ms);
}

void MemoryKeeper::end_rest() {
    rest_due_ms_.reset();
    application.find_plugin<PhotoPreloader>()->set_paused(false);
}

}  // namespace quillfaren::plugins::photo
