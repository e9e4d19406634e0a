#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

/// The path of a new, empty folder, which is gone with this object.
class TemporaryFolder : public std::filesystem::path {
public:
    TemporaryFolder() : path(create()) {}
    TemporaryFolder(const TemporaryFolder&) = delete;
    TemporaryFolder& operator=(const TemporaryFolder&) = delete;
    ~TemporaryFolder() { std::filesystem::remove_all(*this); }

private:
    static path create() {
        std::string pattern = std::filesystem::temp_directory_path() / "test.XXXXXX";
        return std::filesystem::canonical(::mkdtemp(pattern.data()));
    }
};
