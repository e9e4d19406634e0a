#include "vg/interface_fonts.h"

#include <algorithm>
#include <string>
#include <system_error>
#include <vector>

namespace vg {
namespace {

/// Fira Sans comes as one file for each script. Latin leads: it sets the height of the lines.
std::vector<std::filesystem::path> text_files(const std::filesystem::path& folder) {
    const std::filesystem::path latin = folder / "FiraSans-Regular-latin.woff";
    std::vector<std::filesystem::path> others;
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(folder, error)) {
        const std::string name = entry.path().filename().string();
        if (name.starts_with("FiraSans-Regular-") && entry.path() != latin) others.push_back(entry.path());
    }
    std::sort(others.begin(), others.end());
    others.insert(others.begin(), latin);
    return others;
}

}  // namespace

vantrel::Result<InterfaceFonts> load_interface_fonts(Context& context, const std::filesystem::path& folder) {
    std::vector<std::filesystem::path> files = text_files(folder);
    files.push_back(folder / "MaterialDesignIcons.ttf");
    const auto text = context.load_font("default", files);
    if (!text) return text.error();
    files.insert(files.begin(), folder / "Hack-Regular.ttf");
    const auto monospaced = context.load_font("monospaced", files);
    if (!monospaced) return monospaced.error();
    return InterfaceFonts{*text, *monospaced};
}

}  // namespace vg
