#pragma once

#include "vantrel/common/Error.h"
#include "vexif/ParseResult.h"

namespace vantrel::ds {

/// Turns an error of the EXIF reader into the engine's Error.
inline Error CVT_ERROR(const vexif::ParseError& error) {
    return {.context = "vantexif",
            .message = error.message ? error.message : "",
            .code = error.code,
            .reason = error.detail ? error.detail : ""};
}

}  // namespace vantrel::ds
