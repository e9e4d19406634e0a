#include "quillfaren/plugins/bindings/blender/LateWhiteBalances.h"

#include <spdlog/spdlog.h>

#include <chrono>
#include <thread>

#include "quillfaren/Application.h"
#include "quillfaren/actions/edit_actions.h"
#include "quillfaren/photo/Edit.h"
#include "vantrel/Engine.h"
#include "vantrel/EngineDataFrame.h"
#include "vantrel/jrs/JobSystem.h"

namespace quillfaren::plugins::bindings::blender {

void LateWhiteBalances::update() {
    constexpr int most_open = 8;
    int open = 0;
    for (auto next = waiting_.begin(); next != waiting_.end();) {
        const auto entry = next++;
        const EditRef edit = entry->first;
        EditFrameHandle& opened = entry->second.opened;
        if (!opened.data_frame && open < most_open) opened = application_.acquire_thumbnail_frame(edit->photo());
        // In this order: the colours may arrive at any moment.
        const bool has_loaded = opened.data_frame && opened.data_frame->color_info.is_ready();
        if (edit->fill_as_shot_white_balance(*edit->adjustments)) {
            const WhiteShift shift = entry->second.shift;
            waiting_.erase(entry);
            shift_edit(application_, edit, vantrel::adjustment_groups::white_balance, true,
                       [&](vantrel::AdjustmentsModel& model) { shift.apply_to(model); });
        } else if (has_loaded) {
            spdlog::warn("{} cannot be read, and keeps its white balance.", edit->name);
            waiting_.erase(entry);
        } else if (opened.data_frame) {
            ++open;
            // Outside the Grid, photos that nobody looks at are paused.
            if (opened.data_frame->loading_paused.exchange(false)) application_.engine().jobs().dispatch();
        }
    }
}

void LateWhiteBalances::finish() {
    using namespace std::chrono_literals;
    // No wait without an end: a job of theirs may stand behind one that needs this thread.
    constexpr int patience_ms = 5000;
    for (int waited_ms = 0; !waiting_.empty() && waited_ms < patience_ms; ++waited_ms) {
        const std::size_t before = waiting_.size();
        update();
        if (waiting_.size() < before) waited_ms = 0;
        std::this_thread::sleep_for(1ms);
    }
    if (!waiting_.empty()) spdlog::error("The white balance of {} photos is not changed yet.", waiting_.size());
}

}  // namespace quillfaren::plugins::bindings::blender
