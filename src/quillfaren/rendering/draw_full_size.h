#pragma once

#include <atomic>
#include <memory>

#include "quillfaren/rendering/Pixels.h"
#include "vantrel/jrs/ResRef.h"

namespace quillfaren {

class EditRenderer;
namespace photo {
class Edit;
}

/// What exports wait behind: pictures on screen have priorities from 0 on, those that may come into sight lower ones.
constexpr int export_priority = -1;

/// Opens the photo, draws the edit at full size and produces the picture in main memory. Draws in bands of rows, each
/// of them done in a part of a frame's time, so that the interface goes on meanwhile. Nobody else may use the edit
/// until then: give a copy. `bits` is 8 or 16. Main thread only; returns at once.
///
/// What workers can do begins now; the GPU gets the photo once `turn`, if given, is ready.
/// The result tells, once the picture is there, whether the photo lacks a part: see vantrel::ds::DataSource.
std::shared_ptr<const std::atomic<bool>> draw_full_size(EditRenderer& renderer, std::shared_ptr<photo::Edit> edit,
                                                        int bits, const vantrel::jrs::ResRef<Pixels>& picture,
                                                        const vantrel::jrs::ResRef<vantrel::jrs::Signal>& turn = {});

}  // namespace quillfaren
