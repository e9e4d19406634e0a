#pragma once

#include "quillfaren/diagnostics/crash_handler.h"

namespace quillfaren {

/// In a file of its own, which is all that a new commit has compiled again.
extern const crash::BuildInfo build_info;

}  // namespace quillfaren
