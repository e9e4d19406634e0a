#include "quillfaren/lens/detail/lens_name.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <regex>

#include "quillfaren/lens/detail/channel.h"

namespace quillfaren::detail {
namespace {

struct Range {
    float min = 0;
    float max = 0;
};

/// `rest` is a dash and the end of the range, or empty.
Range parse_range(const std::ssub_match& first, const std::ssub_match& rest) {
    const float min = parse_number(first.str()).value_or(0);
    const std::string end = rest.str();
    return {min, end.empty() ? min : parse_number(end.substr(1)).value_or(min)};
}

std::optional<Range> find_aperture(const std::string& name) {
    static const std::regex slash_form(R"(\b[fF]\/?([0-9]+(\.[0-9]+)?)(-[0-9]+(\.[0-9]+)?)?)");
    static const std::regex ratio_form(R"(1\:([0-9]+(\.[0-9]+)?)(-[0-9]+(\.[0-9]+)?)?)");
    std::smatch match;
    if (!std::regex_search(name, match, slash_form) && !std::regex_search(name, match, ratio_form)) return {};
    return parse_range(match[1], match[3]);
}

std::optional<Range> find_focal(const std::string& name) {
    static const std::regex mm_form(R"(([0-9]+(\.[0-9]+)?)(-[0-9]+(\.[0-9]+)?)? ?mm)");
    std::smatch match;
    if (!std::regex_search(name, match, mm_form)) return {};
    return parse_range(match[1], match[3]);
}

struct FocalAndAperture {
    Range focal;
    Range aperture;
};

std::optional<FocalAndAperture> find_both(const std::string& name) {
    static const std::regex mm_f_form(
        R"((XF|XC|GF)?((?!\.)[0-9]+)(-(?!\.)[0-9]+)?mmF([0-9]+(\.[0-9]+)?)(-[0-9]+(\.[0-9]+)?)?(XM|Z)?)");
    static const std::regex pair_form(
        R"((?:1:)?([0-9]+(\.[0-9]+)?)(-[0-9]+(\.[0-9]+)?)?[\/\:]([fF]?)([0-9]+(\.[0-9]+)?)(-[0-9]+(\.[0-9]+)?)?)");
    std::smatch match;
    if (std::regex_search(name, match, mm_f_form)) {
        return FocalAndAperture{parse_range(match[2], match[3]), parse_range(match[4], match[6])};
    }
    if (!std::regex_search(name, match, pair_form)) return {};
    const Range first = parse_range(match[1], match[3]);
    const Range second = parse_range(match[6], match[8]);
    // Focal lengths are the larger numbers, unless an f marks the second pair: "50/f1.4", "1:1.4/50".
    const bool focal_first = match[5].length() > 0 || second.min <= first.min;
    return focal_first ? FocalAndAperture{first, second} : FocalAndAperture{second, first};
}

}  // namespace

std::optional<float> parse_number(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
    float number = 0;
    const auto [end, failure] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (failure != std::errc{} || !std::isfinite(number)) return std::nullopt;
    return number;
}

void read_ranges_from_name(std::string name, LensFunLens& lens) {
    // Some makers write "1:2,8".
    std::ranges::replace(name, ',', '.');
    auto aperture = find_aperture(name);
    auto focal = find_focal(name);
    if (!aperture || !focal) {
        if (const auto both = find_both(name)) {
            focal = both->focal;
            aperture = both->aperture;
        }
    }
    if (aperture) {
        lens.spec_min_fnum = aperture->min;
        lens.spec_max_fnum = aperture->max;
        lensfun_log().debug("  Name extracted aperture: {} -> {}", aperture->min, aperture->max);
    } else {
        lensfun_log().warn("  Didn't manage to extract fnumber range from name: {}", name);
    }
    if (focal) {
        lens.spec_min_focal = focal->min;
        lens.spec_max_focal = focal->max;
        lensfun_log().debug("  Name extracted focal range: {} -> {}", focal->min, focal->max);
    } else {
        lensfun_log().warn("  Didn't manage to extract focal range from name: {}", name);
    }
}

}  // namespace quillfaren::detail
