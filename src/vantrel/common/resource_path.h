#pragma once

#include <filesystem>

namespace vantrel {

/// The folder of the running program, also when it was started through a link or the search path.
const std::filesystem::path& program_folder();

/// Where a file lies that is installed with the program, such as "res/vantrel/cameras.xml". Any thread.
std::filesystem::path resource_path(const std::filesystem::path& relative);

}  // namespace vantrel
