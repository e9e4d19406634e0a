#pragma once

#include <string>
#include <string_view>

namespace vexif::detail {

/// The text without the NULs, blanks and tabs at its end, with which cameras fill up fixed-length texts.
std::string_view trim_end(std::string_view text);

/// Takes bytes that belong to no UTF-8 character as Latin-1, in which older programs write names. Those that mean
/// nothing there either become U+FFFD.
std::string to_utf8(std::string_view text);

}  // namespace vexif::detail
