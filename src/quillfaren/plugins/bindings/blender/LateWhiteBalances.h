#pragma once

#include <map>
#include <memory>

#include "quillfaren/plugins/bindings/WhiteShift.h"
#include "quillfaren/rendering/Handles.h"

namespace quillfaren {
class Application;
namespace photo {
class Edit;
}
}  // namespace quillfaren

namespace quillfaren::plugins::bindings::blender {

/// Shifts the white balance of photos whose own white isn't known yet, as for those far out of sight in the Grid. Opens
/// a few of them at a time, and commits each. Main thread only.
class LateWhiteBalances {
public:
    using EditRef = std::shared_ptr<quillfaren::photo::Edit>;

    explicit LateWhiteBalances(Application& application) : application_(application) {}

    void add(const EditRef& edit, WhiteShift shift) { waiting_[edit].shift.add(shift); }
    void drop(const EditRef& edit) { waiting_.erase(edit); }

    /// For each pass of the main loop, which the photos' jobs wake.
    void update();
    /// Waits until all is done, or nothing has happened for some seconds.
    void finish();

private:
    struct Waiting {
        WhiteShift shift;
        EditFrameHandle opened;
    };

    Application& application_;
    std::map<EditRef, Waiting> waiting_;
};

}  // namespace quillfaren::plugins::bindings::blender
