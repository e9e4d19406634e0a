#include "tests/src/quillfaren/random_use/OtherHands.h"

#include <fmt/format.h>

#include <cstdio>
#include <fstream>
#include <iterator>

#include "quillfaren/photo/sidecar.h"
#include "tests/src/quillfaren/random_use/Inspector.h"

namespace quillfaren {
namespace {

namespace fs = std::filesystem;

fs::path sidecar_of(const fs::path& photo) { return fs::path(photo).replace_extension(photo::sidecar_extension); }

void move_if_there(const fs::path& from, const fs::path& to) {
    if (fs::exists(from)) fs::rename(from, to);
}

}  // namespace

OtherHands::OtherHands(Inspector& inspector, std::vector<fs::path> photos, unsigned seed)
    : inspector_(inspector), photos_(std::move(photos)), random_(seed) {
    std::ifstream file(photos_.front(), std::ios::binary);
    bytes_.assign(std::istreambuf_iterator<char>(file), {});
}

void OtherHands::meddle() {
    if (below(4) != 0) return;
    const fs::path& photo = photos_[static_cast<std::size_t>(below(photos_.size()))];
    const fs::path& other = photos_[static_cast<std::size_t>(below(photos_.size()))];
    static constexpr const char* deeds[] = {"touch", "delete", "replace", "swap"};
    const int deed = below(std::size(deeds));
    fmt::print("somebody else: {} {} ({})\n", deeds[deed], photo.filename().string(), other.filename().string());
    std::fflush(stdout);
    switch (deed) {
        case 0:
            if (fs::exists(photo)) fs::last_write_time(photo, fs::file_time_type::clock::now());
            return;
        case 1:
            fs::remove(photo);
            fs::remove(sidecar_of(photo));
            break;
        case 2:
            replace(photo);
            break;
        default:
            if (photo == other) return;
            swap(photo, other);
            inspector_.expect_another_file(other);
    }
    inspector_.expect_another_file(photo);
}

void OtherHands::swap(const fs::path& a, const fs::path& b) {
    for (const auto& [one, two] : {std::pair(a, b), std::pair(sidecar_of(a), sidecar_of(b))}) {
        const fs::path aside = one.string() + ".aside";
        move_if_there(one, aside);
        move_if_there(two, one);
        move_if_there(aside, two);
    }
}

void OtherHands::replace(const fs::path& photo) {
    // No two pictures are the same.
    constexpr std::size_t in_the_picture = 12'000;
    for (std::size_t i = 0; i < 8; ++i) bytes_[in_the_picture + i] = static_cast<char>(below(256));
    fs::remove(photo);
    std::ofstream(photo, std::ios::binary) << bytes_;
    fs::remove(sidecar_of(photo));
    if (const int stars = below(6); stars > 0) {
        std::ofstream(sidecar_of(photo)) << fmt::format(R"({{"edits": [{{"rating": {}}}]}})", stars);
    }
}

}  // namespace quillfaren
