#include "vexif/detail/utf8_text.h"

#include <algorithm>
#include <cstdint>

namespace vexif::detail {
namespace {

/// Bytes of the character that `text` starts with; 0 when it starts with none. Unicode 15, table 3-7.
std::size_t character_length(std::string_view text) {
    const auto byte = [&](std::size_t i) { return i < text.size() ? static_cast<std::uint8_t>(text[i]) : 0; };
    const auto continues = [&](std::size_t i) { return (byte(i) & 0xC0) == 0x80; };
    const auto between = [&](int low, int high) { return byte(1) >= low && byte(1) <= high; };
    const int lead = byte(0);
    if (lead < 0x80) return 1;
    if (lead >= 0xC2 && lead <= 0xDF) return continues(1) ? 2 : 0;
    if (lead >= 0xE0 && lead <= 0xEF) {
        return between(lead == 0xE0 ? 0xA0 : 0x80, lead == 0xED ? 0x9F : 0xBF) && continues(2) ? 3 : 0;
    }
    if (lead >= 0xF0 && lead <= 0xF4) {
        return between(lead == 0xF0 ? 0x90 : 0x80, lead == 0xF4 ? 0x8F : 0xBF) && continues(2) && continues(3) ? 4 : 0;
    }
    return 0;
}

}  // namespace

std::string_view trim_end(std::string_view text) {
    const auto last = text.find_last_not_of(std::string_view{"\0 \t", 3});
    return text.substr(0, last == std::string_view::npos ? 0 : last + 1);
}

std::string to_utf8(std::string_view text) {
    std::string clean;
    clean.reserve(text.size());
    while (!text.empty()) {
        const std::size_t length = character_length(text);
        const auto byte = static_cast<std::uint8_t>(text.front());
        if (length > 0) {
            clean += text.substr(0, length);
        } else if (byte >= 0xA0) {
            clean += {static_cast<char>(0xC0 | byte >> 6), static_cast<char>(0x80 | (byte & 0x3F))};
        } else {
            clean += "\xEF\xBF\xBD";
        }
        text.remove_prefix(std::max<std::size_t>(length, 1));
    }
    return clean;
}

}  // namespace vexif::detail
