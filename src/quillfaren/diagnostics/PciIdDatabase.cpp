#include "quillfaren/diagnostics/PciIdDatabase.h"

#include <algorithm>
#include <optional>
#include <string>

// The assembler takes the file as it is; the compiler would need seconds for a literal of this size.
asm(".pushsection .rodata\n"
    "quillfaren_pci_ids: .incbin \"" QUILLFAREN_PCI_IDS
    "\"\n"
    ".byte 0\n"
    ".popsection");
extern "C" [[gnu::visibility("hidden")]] const char quillfaren_pci_ids[];

namespace quillfaren::sysinfo {
namespace {

std::string_view take_line(std::string_view& text) {
    const auto line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    return line;
}

/// Takes the lines up to the one with this id, and returns the name in it.
std::optional<std::string_view> take_entry(std::string_view& text, std::string_view indent, std::string_view id) {
    if (id.starts_with("0x")) id.remove_prefix(2);
    const auto beginning = std::string(indent).append(id).append("  ");
    while (!text.empty()) {
        if (const auto line = take_line(text); line.starts_with(beginning)) return line.substr(beginning.size());
    }
    return std::nullopt;
}

}  // namespace

std::string_view PciVendor::device(std::string_view id) const {
    auto rest = device_lines;
    return take_entry(rest, "\t", id).value_or("invalid");
}

PciIdDatabase PciIdDatabase::embedded() { return {quillfaren_pci_ids}; }

PciVendor PciIdDatabase::vendor(std::string_view id) const {
    auto below = text;
    const auto name = take_entry(below, "", id);
    if (!name) return {};
    auto next_vendor = below;
    while (next_vendor.starts_with('\t') || next_vendor.starts_with('#') || next_vendor.starts_with('\n')) {
        take_line(next_vendor);
    }
    return {.name = *name, .device_lines = below.substr(0, below.size() - next_vendor.size())};
}

}  // namespace quillfaren::sysinfo
