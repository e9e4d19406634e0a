#include "vexif/ExifData.h"

#include <cstring>
#include <type_traits>

#include "vexif/detail/utf8_text.h"

namespace vexif {

static_assert(std::is_trivially_copyable_v<ExifData>,
              "The record is copied and passed between threads as plain bytes.");

std::string_view ExifData::text(const TextField& field) const {
    if (!field.is_set || std::size_t{field.offset} + field.length > text_store.size()) return {};
    return {text_store.data() + field.offset, field.length};
}

bool ExifData::set_text(TextField& field, std::string_view text) {
    field.reset();
    if (text.size() > text_store.size()) return false;
    const std::string clean = detail::to_utf8(detail::trim_end(text));
    if (text_size + clean.size() + 1 > text_store.size()) return false;
    field = {true, static_cast<std::uint16_t>(text_size), static_cast<std::uint16_t>(clean.size())};
    std::memcpy(text_store.data() + text_size, clean.c_str(), clean.size() + 1);
    text_size += static_cast<std::uint32_t>(clean.size() + 1);
    return true;
}

}  // namespace vexif
