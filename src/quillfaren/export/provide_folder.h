#pragma once

#include <filesystem>

#include "vantrel/common/Result.h"

namespace quillfaren {

enum class MissingParents { fail, create };

/// Creates the folder for exports unless it is there.
vantrel::Result<void> provide_folder(const std::filesystem::path& folder, MissingParents missing_parents);

}  // namespace quillfaren
