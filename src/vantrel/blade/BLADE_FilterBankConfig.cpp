#include "vantrel/blade/BLADE_FilterBankConfig.h"

#include <numbers>
#include <ranges>

#include "vantrel/blade/container.h"

namespace vantrel::BLADE {
namespace {

constexpr std::array digits{&Buckets::orientation, &Buckets::strength, &Buckets::coherence,
                            &Buckets::quadrant,    &Buckets::snr,      &Buckets::soe};

void transfer(BLADE_Reader& reader, std::int32_t& field) { field = reader.read_u8(); }
void transfer(BLADE_Reader& reader, bool& field) { field = reader.read_bool(); }
void transfer(BLADE_Reader& reader, float& field) { field = reader.read_f32(); }
void transfer(BLADE_Writer& writer, std::int32_t field) { writer.write_u8(field); }
void transfer(BLADE_Writer& writer, bool field) { writer.write_bool(field); }
void transfer(BLADE_Writer& writer, float field) { writer.write_f32(field); }

/// All fields in the order of a file. Returns false, and stops there, at more tap weights than there is room for.
template <typename File, typename Config>
bool transfer_fields(File& file, Config& config) {
    const auto each = [&](auto&... fields) { (transfer(file, fields), ...); };
    each(config.filter_size, config.guide_filter_size, config.num_taps);
    if (config.num_taps < 0 || config.num_taps > std::ssize(config.tap_weights)) return false;
    for (auto& weight : config.tap_weights | std::views::take(config.num_taps)) each(weight);
    each(config.num_orientations, config.num_strengths, config.min_strength, config.max_strength);
    each(config.num_coherences, config.min_coherence, config.max_coherence);
    each(config.snr_buckets, config.num_snrs, config.min_snr, config.max_snr, config.noise_level);
    each(config.soe_buckets, config.num_soes, config.max_soe, config.quadruple);
    return true;
}

}  // namespace

void BLADE_FilterBankConfig::read(BLADE_Reader& reader) {
    if (!transfer_fields(reader, *this)) reader.fail("Too many tap weights");
}

void BLADE_FilterBankConfig::write(BLADE_Writer& writer) const {
    VANTREL_ASSERT(transfer_fields(writer, *this), "A configuration has at most 16 tap weights.");
}

Buckets BLADE_FilterBankConfig::bucket_counts() const {
    return {.orientation = num_orientations,
            .strength = num_strengths,
            .coherence = num_coherences,
            .quadrant = quadruple ? 4 : 1,
            .snr = snr_buckets ? num_snrs : 1,
            .soe = soe_buckets ? num_soes : 1};
}

std::size_t BLADE_FilterBankConfig::num_filters() const {
    const Buckets counts = bucket_counts();
    std::size_t product = 1;
    for (const auto digit : digits) product *= static_cast<std::size_t>(counts.*digit);
    return product;
}

std::size_t BLADE_FilterBankConfig::num_weights() const {
    return num_input_weights() + static_cast<std::size_t>(guide_filter_size * guide_filter_size);
}

Buckets BLADE_FilterBankConfig::decompose_index(std::size_t index) const {
    VANTREL_ASSERT(index < num_filters(), "The bank has this filter.");
    const Buckets counts = bucket_counts();
    Buckets buckets;
    for (const auto digit : digits | std::views::reverse) {
        const auto count = static_cast<std::size_t>(counts.*digit);
        buckets.*digit = static_cast<int>(index % count);
        index /= count;
    }
    return buckets;
}

std::size_t BLADE_FilterBankConfig::compose_index(const Buckets& buckets) const {
    const Buckets counts = bucket_counts();
    std::size_t index = 0;
    for (const auto digit : digits) {
        index = index * static_cast<std::size_t>(counts.*digit) + static_cast<std::size_t>(buckets.*digit);
    }
    return index;
}

float BLADE_FilterBankConfig::orientation_angle(int num_orientations, int orientation) {
    return static_cast<float>(orientation) / static_cast<float>(num_orientations) * std::numbers::pi_v<float>;
}

}  // namespace vantrel::BLADE
