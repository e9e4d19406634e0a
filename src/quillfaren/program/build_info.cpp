#include "quillfaren/program/build_info.h"

namespace quillfaren {

const crash::BuildInfo build_info{.version = QUILLFAREN_VERSION, .revision =
#include "revision.inc"
};

}  // namespace quillfaren
