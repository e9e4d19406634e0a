#pragma once

#include <cstdint>
#include <filesystem>
#include <vector>

#include "vantrel/common/Result.h"

namespace quillfaren {

/// The program's icon: rows of red, green, blue and alpha bytes from top to bottom. Empty when its file is missing.
struct Icon {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::vector<std::uint8_t> rgba{};
};

/// Reads a PNG file.
vantrel::Result<Icon> load_icon(const std::filesystem::path& file);

}  // namespace quillfaren
