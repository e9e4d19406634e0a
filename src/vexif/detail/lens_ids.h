#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "vexif/ExifData.h"

namespace vexif::detail {

struct LensId {
    std::uint64_t id;
    std::string_view name;
};

/// The lenses behind a maker's lens number: usually one, several where other makers' lenses use the same number, none
/// for numbers we don't know.
std::span<const LensId> find_canon_lenses(std::uint16_t lens_type);
std::span<const LensId> find_nikon_lenses(const NikonLensId& id);

}  // namespace vexif::detail
