#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "quillfaren/lens/LensFunDatabase.h"

namespace quillfaren::detail {

/// A decimal number with a point, whatever the locale. Nothing when the text doesn't begin with one.
std::optional<float> parse_number(std::string_view text);

/// Fills the lens's spec_ members from a name such as "18-55mm f/3.5-5.6G VR". What the name doesn't tell stays as it
/// is.
void read_ranges_from_name(std::string name, LensFunLens& lens);

}  // namespace quillfaren::detail
