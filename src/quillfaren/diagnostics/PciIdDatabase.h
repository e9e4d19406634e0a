#pragma once

#include <string_view>

namespace quillfaren::sysinfo {

struct PciVendor {
    /// The device's name, or "invalid".
    std::string_view device(std::string_view id) const;

    std::string_view name = "invalid";
    /// The indented lines below the vendor's own.
    std::string_view device_lines{};
};

/// Names for PCI ids, searched in a text in the format of pci.ids, which must outlive all answers. Ids are four
/// hexadecimal digits in lower case, with or without "0x". Any thread.
struct PciIdDatabase {
    /// The list that the system had when the program was built.
    static PciIdDatabase embedded();

    PciVendor vendor(std::string_view id) const;

    std::string_view text;
};

}  // namespace quillfaren::sysinfo
