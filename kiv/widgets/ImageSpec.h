#pragma once

#include <cstdint>
#include <string>

#include "vg/types.h"

namespace kiv {

/// What an image widget shows at the moment.
struct ImageSpec {
    enum class State : std::uint8_t {
        Loading,
        /// `message` says why, unless it is empty.
        Missing,
        Ready,
    };

    State state = State::Loading;
    vg::ImageHandle handle{};
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::string message{};

    bool operator==(const ImageSpec&) const = default;
};

}  // namespace kiv
