#include "vantrel/blade/reports/BLADE_TextColumns.h"

#include <algorithm>
#include <span>

namespace vantrel::BLADE {
namespace {

std::size_t visible_characters(std::string_view line) {
    std::size_t count = 0;
    bool is_in_escape = false;
    for (const char byte : line) {
        if (byte == '\33') is_in_escape = true;
        if (!is_in_escape && (byte & 0xC0) != 0x80) count++;
        if (byte == 'm') is_in_escape = false;
    }
    return count;
}

}  // namespace

void BLADE_TextColumns::print(std::size_t first, std::size_t end) {
    end = std::min(end, texts_.size());
    first = std::min(first, end);
    const auto texts = std::span{texts_}.subspan(first, end - first);
    // Ends with an empty line, after the last line of the longest text.
    for (bool had_text = true; had_text;) {
        had_text = false;
        for (std::string& text : texts) {
            had_text |= !text.empty();
            const std::string line = text.substr(0, text.find('\n'));
            text.erase(0, line.size() + 1);
            fmt::print("{}{:{}} | ", line, "", width_ - std::min(visible_characters(line), width_));
        }
        fmt::print("\n");
    }
}

}  // namespace vantrel::BLADE
