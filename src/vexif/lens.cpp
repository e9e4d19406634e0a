#include "vexif/lens.h"

#include <algorithm>

namespace vexif {
namespace {

struct MakerWord {
    std::string_view word;
    std::string_view canonical;
};

/// Makers as they stand at the start of camera and lens names, and as the lens database calls them.
constexpr MakerWord maker_words[] = {
    {"AEE", "AEE"},
    {"Asahi", "Asahi"},
    {"Canon", "Canon"},
    {"Carl Zeiss", "Carl Zeiss"},
    {"Casio", "Casio"},
    {"Contax", "Contax"},
    {"Cosina", "Cosina"},
    {"DJI", "DJI"},
    {"Fujifilm", "Fujifilm"},
    {"Generic", "Generic"},
    {"Hasselblad", "Hasselblad"},
    {"Irix", "Irix"},
    {"Kodak", "Kodak"},
    {"Konica Minolta", "Minolta"},
    {"Krasnogorsky Zavod", "Krasnogorsky Zavod"},
    {"Leica", "Leica"},
    {"Mamiya", "Mamiya"},
    {"Meike", "Meike"},
    {"Minolta", "Minolta"},
    {"Mitakon", "Mitakon"},
    {"MTO", "MTO"},
    {"Nikon", "Nikon"},
    {"Olympus", "Olympus"},
    {"OM System", "OM System"},
    {"Panasonic", "Panasonic"},
    {"Pentax", "Pentax"},
    {"Phase One", "Phase One"},
    {"Ricoh", "Ricoh"},
    {"Samsung", "Samsung"},
    {"Samyang", "Samyang"},
    {"Schneider", "Schneider-Kreuznach"},
    {"Schneider-Kreuznach", "Schneider-Kreuznach"},
    {"Sigma", "Sigma"},
    {"Sony", "Sony"},
    {"Tamron", "Tamron"},
    {"Tokina", "Tokina"},
    {"Viltrox", "Viltrox"},
    {"Vivitar", "Vivitar"},
    {"Voigtlander", "Voigtländer"},
    {"Voigtländer", "Voigtländer"},
    {"Yongnuo", "Yongnuo"},
    {"Zeiss", "Zeiss"},
};

constexpr std::size_t max_given_maker_length = 62;

bool equal_ignoring_case(std::string_view a, std::string_view b) {
    const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c; };
    return std::ranges::equal(a, b, {}, lower, lower);
}

/// What follows the maker and its blanks; empty when the name doesn't start with the maker as a whole word.
std::string_view rest_after(std::string_view maker, std::string_view name) {
    if (maker.empty() || name.size() <= maker.size() || name[maker.size()] != ' ') return {};
    if (!equal_ignoring_case(name.substr(0, maker.size()), maker)) return {};
    const std::size_t start = name.find_first_not_of(' ', maker.size());
    return start == std::string_view::npos ? std::string_view{} : name.substr(start);
}

}  // namespace

std::pair<std::string_view, std::string_view> split_lens_maker(std::string_view maker, std::string_view name) {
    for (const MakerWord& known : maker_words) {
        const std::string_view rest = rest_after(known.word, name);
        if (!rest.empty()) return {known.canonical, rest};
    }
    const std::string_view rest = maker.size() <= max_given_maker_length ? rest_after(maker, name) : std::string_view{};
    return {maker, rest.empty() ? name : rest};
}

LensNames identify_lens(const ExifData& exif) {
    LensNames names;
    names[0] = exif.text(exif.lens_model);
    return names;
}

}  // namespace vexif
