#include "vexif/lens.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <optional>
#include <span>
#include <vector>

#include "vexif/detail/complete_lens.h"
#include "vexif/detail/lens_ids.h"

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

/// Focal lengths in mm and the smallest f-number at the shortest; 0 is unknown.
struct LensRange {
    double shortest = 0;
    double longest = 0;
    double f_number = 0;
};

double number_at(std::string_view text) {
    double value = 0;
    std::from_chars(text.data(), text.data() + text.size(), value);
    return value;
}

/// Reads "18-55mm f/3.5-5.6" or "24.0-70.0 mm f/2.8", with anything around it.
LensRange range_from_name(std::string_view name) {
    LensRange range;
    if (const std::size_t unit = name.find("mm"); unit != std::string_view::npos) {
        std::string_view focal = name.substr(0, unit);
        if (focal.ends_with(' ')) focal.remove_suffix(1);
        focal.remove_prefix(focal.find_last_not_of("0123456789.-") + 1);
        range.shortest = number_at(focal);
        const std::size_t dash = focal.find('-');
        range.longest = dash == std::string_view::npos ? range.shortest : number_at(focal.substr(dash + 1));
    }
    if (const std::size_t f = name.find("f/"); f != std::string_view::npos)
        range.f_number = number_at(name.substr(f + 2));
    return range;
}

LensRange known_range(const ExifData& exif) {
    if (!exif.lens_specification.is_set) return range_from_name(exif.text(exif.lens_model));
    const auto& [shortest, longest, f_number, f_number_at_longest] = exif.lens_specification.value;
    return {shortest.value(), longest.value(), f_number.value()};
}

/// How far the candidate is from what the file tells, 0 being exact; none when it must be another lens.
std::optional<double> distance(const LensRange& candidate, const LensRange& known, double focal_length) {
    double total = 0;
    const auto add = [&total](double a, double b, double tolerance) {
        if (a == 0 || b == 0) return true;
        total += std::abs(a - b) / tolerance;
        return std::abs(a - b) <= tolerance;
    };
    // Cameras round focal lengths to whole millimetres or by about two percent.
    const auto focal_tolerance = [](double focal) { return std::max(1.0, 0.02 * focal); };
    const bool is_in_range =
        focal_length == 0 || (focal_length >= candidate.shortest - focal_tolerance(candidate.shortest) &&
                              focal_length <= candidate.longest + focal_tolerance(candidate.longest));
    const bool fits = add(candidate.shortest, known.shortest, focal_tolerance(candidate.shortest)) &&
                      add(candidate.longest, known.longest, focal_tolerance(candidate.longest)) &&
                      add(candidate.f_number, known.f_number, 0.15);
    return fits && is_in_range ? std::optional{total} : std::nullopt;
}

/// The lenses that the maker's lens number stands for, as far as they fit the file's other facts, the nearest first.
std::vector<std::string_view> find_candidates(const ExifData& exif) {
    std::span<const detail::LensId> lenses;
    if (exif.nikon_lens_id.is_set) lenses = detail::find_nikon_lenses(exif.nikon_lens_id.value);
    if (exif.canon_lens_type.is_set) lenses = detail::find_canon_lenses(exif.canon_lens_type.value);
    const LensRange known = known_range(exif);
    std::vector<std::pair<double, std::string_view>> ranked;
    for (const detail::LensId& lens : lenses) {
        const auto away = distance(range_from_name(lens.name), known, exif.focal_length.value.value());
        if (away) ranked.emplace_back(*away, lens.name);
    }
    std::ranges::stable_sort(ranked, {}, &std::pair<double, std::string_view>::first);
    std::vector<std::string_view> names;
    for (const auto& [away, name] : ranked) names.push_back(name);
    return names;
}

/// Nothing but numbers and units, as in "24.0-70.0 mm f/2.8".
bool is_bare_specification(std::string_view model) {
    return model.find_first_not_of("0123456789 .-/fFm") == std::string_view::npos;
}

/// "18-55mm f/3.5-5.6"; empty when not even a focal length is known.
std::string name_from_specification(const std::array<Rational, 4>& specification) {
    const auto& [shortest, longest, f_at_shortest, f_at_longest] = specification;
    const auto number = [](const Rational& value) {
        char text[32];
        const auto [end, error] = std::to_chars(text, text + sizeof text, value.value(), std::chars_format::general, 6);
        return std::string{text, end};
    };
    const auto range = [&](const Rational& from, const Rational& to) {
        const bool is_range = to.value() > 0 && to.value() != from.value();
        return is_range ? number(from) + "-" + number(to) : number(from);
    };
    if (shortest.value() == 0) return {};
    std::string name = range(shortest, longest) + "mm";
    if (f_at_shortest.value() > 0) name += " f/" + range(f_at_shortest, f_at_longest);
    return name;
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

bool is_lens_name(std::string_view text) {
    return std::ranges::any_of(text, [](char c) {
        const bool is_ascii = static_cast<unsigned char>(c) < 0x80;
        return !is_ascii || (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
    });
}

LensNames identify_lens(const ExifData& exif) {
    LensNames names;
    const std::string_view model = exif.text(exif.lens_model);
    const auto candidates = is_bare_specification(model) ? find_candidates(exif) : std::vector<std::string_view>{};
    if (!candidates.empty()) {
        std::copy_n(candidates.begin(), std::min(candidates.size(), names.size()), names.begin());
    } else if (!model.empty()) {
        names[0] = model;
    } else if (exif.lens_specification.is_set) {
        names[0] = name_from_specification(exif.lens_specification.value);
    }
    return names;
}

namespace detail {

void complete_lens(ExifData& exif) {
    if (!is_bare_specification(exif.text(exif.lens_model))) return;
    const auto candidates = find_candidates(exif);
    exif.has_several_lens_candidates = candidates.size() > 1;
    if (candidates.size() == 1 && !exif.lens_model.is_set) exif.set_text(exif.lens_model, candidates[0]);
}

}  // namespace detail
}  // namespace vexif
