#include "vantrel/common/resource_path.h"

namespace vantrel {

const std::filesystem::path& program_folder() {
    static const auto folder = [] {
        std::error_code unknown;
        const auto program = std::filesystem::read_symlink("/proc/self/exe", unknown);
        return unknown ? std::filesystem::current_path(unknown) : program.parent_path();
    }();
    return folder;
}

std::filesystem::path resource_path(const std::filesystem::path& relative) { return program_folder() / relative; }

}  // namespace vantrel
