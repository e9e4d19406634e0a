#pragma once

#include <filesystem>

#include "vantrel/common/Result.h"
#include "vg/Context.h"

namespace vg {

/// The fonts of the interface. Both also have the icons, as characters from U+F0001 on.
struct InterfaceFonts {
    FontHandle text{};
    FontHandle monospaced{};
};

/// Loads them from the program's font folder, "res/quillfaren/font" beside the executable. `text` gets handle 0 in a
/// new context. The error names the font file that is missing.
vantrel::Result<InterfaceFonts> load_interface_fonts(Context& context, const std::filesystem::path& folder);

}  // namespace vg
