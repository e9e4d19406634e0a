#include "quillfaren/lens/lens_correction.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "quillfaren/lens/detail/channel.h"

namespace quillfaren {
namespace {

/// From the centre of a picture to its corner, in halves of its short side.
float corner_radius(float aspect_ratio) { return std::hypot(1.0F, std::max(aspect_ratio, 1 / aspect_ratio)); }

/// The measurements at the nearest focal lengths on both sides. If one side has none, the other's comes twice.
template <typename Entry>
std::pair<const Entry*, const Entry*> find_neighbours(const std::vector<Entry>& entries, float focal) {
    const Entry* below = nullptr;
    const Entry* above = nullptr;
    for (const Entry& entry : entries) {
        if (entry.focal <= focal && (!below || entry.focal > below->focal)) below = &entry;
        if (entry.focal >= focal && (!above || entry.focal < above->focal)) above = &entry;
    }
    return {below ? below : above, above ? above : below};
}

template <typename Entry>
float weight_of_upper(const Entry& lower, const Entry& upper, float focal) {
    return lower.focal == upper.focal ? 0 : (focal - lower.focal) / (upper.focal - lower.focal);
}

template <std::size_t N>
std::array<float, N> mix(const std::array<float, N>& a, const std::array<float, N>& b, float weight_of_b) {
    std::array<float, N> mixed;
    for (std::size_t i = 0; i < N; ++i) mixed[i] = a[i] * (1 - weight_of_b) + b[i] * weight_of_b;
    return mixed;
}

std::array<float, 6> coefficients(const TcaEntry& entry) {
    return {entry.vr, entry.cr, entry.br, entry.vb, entry.cb, entry.bb};
}

/// 0 for the same setting. 1 for a difference of the whole zoom range, of f/4 to f/2, or of far away to 10 cm.
float setting_distance(const VignettingEntry& entry, const LensSetting& setting, float zoom_range) {
    const auto difference_of_shares = [](float part, float a, float b) {
        return a > 0 && b > 0 ? part / a - part / b : 0;
    };
    const float focal = zoom_range > 0 ? (setting.focal - entry.focal) / zoom_range : 0;
    const float aperture = difference_of_shares(4, setting.f_number, entry.aperture);
    const float closeness = difference_of_shares(0.1F, setting.distance, entry.distance);
    return std::hypot(focal, aperture, closeness);
}

/// The mean of all measurements, weighted by how close their settings are.
std::array<float, 3> interpolate_vignetting(const LensFunLens& lens, const LensSetting& setting) {
    // Chosen because it best predicts the measurements at one focal length from those at the others.
    constexpr float power = 3.5F;
    std::array<float, 3> sum{0, 0, 0};
    float weight_sum = 0;
    for (const auto& entry : lens.vignetting) {
        const float distance = setting_distance(entry, setting, lens.data_max_focal - lens.data_min_focal);
        if (distance < 0.00001F) return {entry.k1, entry.k2, entry.k3};
        const float weight = std::pow(distance, -power);
        detail::lensfun_log().trace(" Vignette {}mm f/{} d={}  -> dist={}, w={}", entry.focal, entry.aperture,
                                    entry.distance, distance, weight);
        weight_sum += weight;
        sum[0] += weight * entry.k1;
        sum[1] += weight * entry.k2;
        sum[2] += weight * entry.k3;
    }
    if (!(weight_sum > 0)) return {0, 0, 0};
    for (float& k : sum) k /= weight_sum;
    detail::lensfun_log().debug("Merged vignetting model: {} {} {}", sum[0], sum[1], sum[2]);
    return sum;
}

}  // namespace

LensCorrection get_lens_correction(const LensFunLens& lens, const LensSetting& setting) {
    detail::lensfun_log().debug("get_lens_correction({}, {}mm, f/{}, {}m)", lens.first_model(), setting.focal,
                                setting.f_number, setting.distance);
    LensCorrection correction{.crop_factor = lens.crop_factor, .aspect_ratio = lens.aspect_ratio, .parameters = {}};
    auto& parameters = correction.parameters;
    parameters.distortion.valid = 1;
    parameters.tca.valid = 1;

    if (const auto [lower, upper] = find_neighbours(lens.distortion, setting.focal); lower) {
        parameters.distortion = {lower->valid,
                                 mix(lower->coeffs, upper->coeffs, weight_of_upper(*lower, *upper, setting.focal))};
    }
    if (const auto [lower, upper] = find_neighbours(lens.tca, setting.focal); lower) {
        parameters.tca = {lower->valid, mix(coefficients(*lower), coefficients(*upper),
                                            weight_of_upper(*lower, *upper, setting.focal))};
    }
    parameters.vignetting.coefficients = interpolate_vignetting(lens, setting);
    return correction;
}

LensCorrection lower_for_camera(const LensCorrection& correction, const LensFunCamera* camera,
                                float photo_aspect_ratio) {
    const float ratio = camera ? camera->crop_factor / correction.crop_factor : 1.0F;
    const float crop_ratio = std::isfinite(ratio) && ratio > 0 ? ratio : 1.0F;
    // The radius of the measured picture's corner, in halves of the photo's short side. Crop factors compare diagonals.
    const float aspect_ratio = photo_aspect_ratio > 0 ? photo_aspect_ratio : correction.aspect_ratio;
    const float corner = corner_radius(aspect_ratio) * crop_ratio;
    // The database's radius of 1 is half of the measured picture's short side.
    const float scale = corner / corner_radius(correction.aspect_ratio);
    detail::lensfun_log().debug("Lowering lens corrections with CFR: {}", scale);

    LensCorrection lowered = correction;
    lowered.crop_factor = correction.crop_factor * crop_ratio;
    lowered.aspect_ratio = aspect_ratio;
    auto& parameters = lowered.parameters;
    parameters.max_valid_r = corner;
    detail::lensfun_log().debug("Max valid r: {}", parameters.max_valid_r);

    // The radius of 1 stays where it is, so that the correction doesn't zoom.
    auto& distortion = parameters.distortion.coefficients;
    float power = 1;
    float radius_of_one = 0;
    for (float& c : distortion) {
        c /= power;
        power *= scale;
        radius_of_one += c;
    }
    if (std::isnormal(radius_of_one)) {
        for (float& c : distortion) c /= radius_of_one;
    } else {
        distortion = {1, 0, 0, 0, 0};
    }
    parameters.distortion.valid = 1;

    // For vignetting, the database's radius of 1 is the corner.
    auto& vignetting = parameters.vignetting;
    vignetting.coefficients[0] /= corner * corner;
    vignetting.coefficients[1] /= corner * corner * corner * corner;
    vignetting.coefficients[2] /= corner * corner * corner * corner * corner * corner;
    vignetting.valid = 1;

    auto& tca = parameters.tca;
    for (const std::size_t channel : {0U, 3U}) {
        tca.coefficients[channel + 1] /= scale;
        tca.coefficients[channel + 2] /= scale * scale;
    }
    tca.valid = 1;
    return lowered;
}

}  // namespace quillfaren
