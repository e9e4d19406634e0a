#pragma once

#include "quillfaren/diagnostics/crash_handler.h"

namespace quillfaren {

/// Defined in a file of its own, so that only that file is compiled again after a new commit.
extern const crash::BuildInfo build_info;

}  // namespace quillfaren
