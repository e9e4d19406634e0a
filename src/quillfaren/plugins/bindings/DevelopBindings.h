#pragma once

#include "quillfaren/Plugin.h"
#include "vantrel/jrs/ResRef.h"

namespace quillfaren::plugins::bindings {

/// The keys of the Develop workspace: from photo to photo, panels, rotation, taking over the settings of the last
/// photo. And the automatic edit, for the Grid too.
class DevelopBindings final : public Plugin {
public:
    explicit DevelopBindings(Application& owner);

    // Both act on the edits of Application::for_each_target_edit and return at once. Photos are analysed first where
    // that is needed; the toolbar tells of failures.

    /// Sets exposure, white level and white balance. What the user changes meanwhile stays.
    void auto_edit();
    /// From now until the program ends, automatic edits take these edits as their only examples.
    void learn_auto_edit();

private:
    struct Lesson;
    /// Gets ready once all examples are analysed. Automatic edits wait for it.
    vantrel::jrs::ResRef<Lesson> lesson_;
};

}  // namespace quillfaren::plugins::bindings
