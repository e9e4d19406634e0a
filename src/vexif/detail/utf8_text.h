#pragma once

#include <string>
#include <string_view>

namespace vexif::detail {

/// Without the NULs, blanks and tabs at its end, with which cameras fill up fixed-length texts.
std::string_view trim_end(std::string_view text);

/// Every byte that belongs to no UTF-8 character becomes U+FFFD.
std::string replace_invalid_utf8(std::string_view text);

}  // namespace vexif::detail
