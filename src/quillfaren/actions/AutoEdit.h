#pragma once

#include "vantrel/jrs/ResRef.h"

namespace quillfaren {

class Application;

/// The automatic edit, and what it has learned. Both actions take all edits that the user means, and return at once.
/// Photos are analysed first where that is needed; the toolbar tells of failures. Main thread only.
class AutoEdit {
public:
    explicit AutoEdit(Application& application) : application_(application) {}

    /// Sets exposure, white level and white balance. What the user changes meanwhile stays.
    void edit();
    /// From now until the program ends, automatic edits take these edits as their only examples.
    void learn();

private:
    struct Lesson;

    Application& application_;
    /// Gets ready once all examples are analysed. Automatic edits wait for it.
    vantrel::jrs::ResRef<Lesson> lesson_;
};

}  // namespace quillfaren
