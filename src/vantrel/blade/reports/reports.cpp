#include "vantrel/blade/reports/reports.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>

#include "vantrel/blade/reports/BLADE_TextColumns.h"

namespace vantrel::BLADE {
namespace {

constexpr PackedColor red = pack_color(255, 0, 0);
constexpr PackedColor green = pack_color(0, 255, 0);

/// The first of the terminal's six basic colours.
constexpr int terminal_red = 31;

std::string cell(PackedColor color) {
    return fmt::format("\33[38;2;{};{};{}m█", color & 255, color >> 8 & 255, color >> 16);
}

std::string double_cell(float r, float g, float b) {
    const auto channel = [](float value) {
        return value > 0 ? static_cast<std::uint32_t>(std::min(value, 255.0f)) : 0;
    };
    return cell(pack_color(channel(r), channel(g), channel(b))) + "█";
}

std::string colored(int bucket, int width = 1) {
    return fmt::format("\33[{}m{:{}}\33[0m", terminal_red + bucket % 6, bucket, width);
}

float sum(std::span<const float> values) { return std::accumulate(values.begin(), values.end(), 0.0f); }

std::size_t filters_per_orientation(const BLADE_FilterBankConfig& config) {
    return config.num_filters() / static_cast<std::size_t>(config.num_orientations);
}

struct Digit {
    const char* label;
    int Buckets::*bucket;
};

constexpr Digit header_digits[] = {{"str", &Buckets::strength},
                                   {"coh", &Buckets::coherence},
                                   {"quad", &Buckets::quadrant},
                                   {"snr", &Buckets::snr},
                                   {"soe", &Buckets::soe}};

void print_index_header(const BLADE_FilterBankConfig& config, std::span<const Digit> digits, std::size_t columns) {
    constexpr std::string_view alphabet = "0123456789abcdefhijklmop";
    for (const Digit& digit : digits) {
        fmt::print("{:>5} ", digit.label);
        for (std::size_t column = 0; column < columns; column++) {
            const int bucket = config.decompose_index(column).*digit.bucket;
            fmt::print("\33[{}m{}", terminal_red + bucket % 5,
                       bucket < std::ssize(alphabet) ? alphabet[static_cast<std::size_t>(bucket)] : '+');
        }
        fmt::print("\33[0m\n");
    }
}

/// Each filter's weights, and below them how uncertain they are, for the filters of one orientation at a time.
class FilterPanels {
public:
    FilterPanels(const BLADE_FilterBank& bank, float amplitude, float stddev)
        : bank_(bank),
          amplitude_(std::min(amplitude, 1.0f)),
          stddev_(stddev),
          weights_(filters_per_orientation(bank),
                   static_cast<std::size_t>(2 * std::max({7, bank.filter_size, bank.guide_filter_size}) + 8)),
          variances_(weights_) {}

    void print() {
        constexpr std::size_t side_by_side = 12;
        const std::size_t columns = filters_per_orientation(bank_);
        for (std::size_t first_filter = 0; first_filter < bank_.filters.size(); first_filter += columns) {
            for (std::size_t column = 0; column < columns; column++) add_filter(column, first_filter + column);
            for (std::size_t first = 0; first < columns; first += side_by_side) {
                weights_.print(first, first + side_by_side);
                variances_.print(first, first + side_by_side);
            }
            fmt::print("\n\n\n");
        }
    }

private:
    void add_filter(std::size_t column, std::size_t number) {
        const BLADE_Filter& filter = bank_.filters[number];
        const Buckets b = bank_.decompose_index(number);
        const auto [min_variance, max_variance] = std::ranges::minmax(filter.variances);
        const auto [min_weight, max_weight] = std::ranges::minmax(filter.weights);
        const float total = sum(filter.weights);
        weights_.append(column, "Filter {}\no={:02} s={:02} c={:02}\nq={} snr={} soe={}\n", number, b.orientation,
                        b.strength, b.coherence, b.quadrant, b.snr, b.soe);
        weights_.append(column, "Min: {:f}\nMax: {:.3e}\nRes: {:f}\nSum: \33[{}m{:f}\33[0m\n", min_weight, max_weight,
                        filter.residual, std::abs(total - 1) < 0.02f ? terminal_red + 1 : terminal_red, total);
        variances_.append(column, "MinVar: {:.3e}\nMaxVar: {:.3e}\nMaxStd: {:.3e}\n", min_variance, max_variance,
                          std::sqrt(max_variance));
        add_grid(column, filter, 0, bank_.filter_size);
        if (bank_.guide_filter_size != 0) {
            end_line(column);
            add_grid(column, filter, bank_.num_input_weights(), bank_.guide_filter_size);
            end_line(column);
        }
        end_line(column);
    }

    void add_grid(std::size_t column, const BLADE_Filter& filter, std::size_t tap, int size) {
        weights_.append(column, "SFW: {:.4f}\n",
                        sum(filter.weights.subspan(tap, static_cast<std::size_t>(size * size))));
        for (int row = 0; row < size; row++) {
            weights_.append(column, " ");
            variances_.append(column, " ");
            for (int i = 0; i < size; i++, tap++) {
                const float weight = 3 * filter.weights[tap];
                const float shade = weight / (std::abs(weight) + 1) / amplitude_ * 255;
                weights_.append(column, "{}", double_cell(-shade, shade, 0));
                const float doubt = stddev_ > 0 ? std::sqrt(std::max(filter.variances[tap], 0.0f)) / stddev_ : 0;
                variances_.append(column, "{}", double_cell(200 * doubt, 80 - 80 * doubt, 90 - 90 * doubt));
            }
            end_line(column);
        }
    }

    void end_line(std::size_t column) {
        weights_.append(column, "\33[0m\n");
        variances_.append(column, "\33[0m\n");
    }

    const BLADE_FilterBank& bank_;
    float amplitude_, stddev_;
    BLADE_TextColumns weights_, variances_;
};

void print_sample_counts(const BLADE_Checkpoint& checkpoint) {
    for (std::size_t i = 0; i < checkpoint.sample_counts.size(); i++) {
        const Buckets b = checkpoint.decompose_index(i);
        if (b.quadrant == 0 && b.snr == 0 && b.soe == 0) {
            fmt::print("\nF{:04} (ori={} str={} coh={}) samples ", i, colored(b.orientation, 2), colored(b.strength),
                       colored(b.coherence));
        }
        fmt::print(" |  q{}", colored(b.quadrant));
        if (checkpoint.num_snrs > 0) fmt::print("snr{}", colored(b.snr));
        if (checkpoint.num_soes > 0) fmt::print("soe{}", colored(b.soe));
        fmt::print(": {:10}", checkpoint.sample_counts[i]);
    }
    fmt::print("\n");
}

/// The number of samples for each value of `key(buckets)`.
template <typename Key>
auto count_samples(const BLADE_Checkpoint& checkpoint, const Key& key) {
    std::map<decltype(key(Buckets{})), std::uint64_t> totals;
    for (std::size_t i = 0; i < checkpoint.sample_counts.size(); i++) {
        totals[key(checkpoint.decompose_index(i))] += checkpoint.sample_counts[i];
    }
    return totals;
}

}  // namespace

void print_technical_overview(const BLADE_FilterBankConfig& config) {
    const auto state = [](bool is_on) { return is_on ? "enabled" : "disabled"; };
    const std::size_t numbers = config.num_input_weights() * config.num_filters();
    fmt::print("Technical overview:\n");
    fmt::print("\tOrientations: {} with each one spanning {:.2f} degrees\n", config.num_orientations,
               180.0 / config.num_orientations);
    fmt::print("\tStrength: {} in range [{:.2f} -> {:.2f}]\n", config.num_strengths, config.min_strength,
               config.max_strength);
    fmt::print("\tCoherence: {} in range [{:.2f} -> {:.2f}]\n", config.num_coherences, config.min_coherence,
               config.max_coherence);
    fmt::print("\tQuadrupled filterbank: {:d}\n", config.quadruple);
    fmt::print("\tSNR [{}]: {} in range[{:.2f} -> {:.2f}]\n", state(config.snr_buckets), config.num_snrs,
               config.min_snr, config.max_snr);
    fmt::print("\tSoE [{}]: {} in range[{:.2f} -> {:.2f}]\n", state(config.soe_buckets), config.num_soes,
               -config.max_soe, config.max_soe);
    fmt::print("\tTrained with noise: {:f}\n", config.noise_level);
    fmt::print("\tTotal number of filters: {}\n", config.num_filters());
    fmt::print("\tFilter size: {0}x{0}\n", config.filter_size);
    fmt::print("\tTotal trainable numbers: {}\n", numbers);
    fmt::print("\tTotal filter bank size: {} byte\n", numbers * sizeof(float));
}

void print_bucket_table(const BLADE_FilterBankConfig& config, const std::function<float(std::size_t)>& value_of,
                        const ColorScale& scale) {
    if (config.num_filters() == 0) return;
    std::vector<float> values(config.num_filters()), means(filters_per_orientation(config));
    for (std::size_t i = 0; i < values.size(); i++) {
        values[i] = value_of(i);
        means[i % means.size()] += values[i] / static_cast<float>(config.num_orientations);
    }
    const auto range = std::ranges::minmax(values);
    const auto cell_of = [&](float value) { return cell(scale(value, range.min, range.max)); };
    const auto print_rows = [&](fmt::format_string<std::size_t> label, std::span<const float> table,
                                std::size_t columns) {
        for (std::size_t first = 0; first < table.size(); first += columns) {
            fmt::print(label, first / columns);
            for (const float value : table.subspan(first, columns)) fmt::print("{}", cell_of(value));
            fmt::print("\33[0m\n");
        }
        fmt::print("\n");
    };

    fmt::print("Min: {:e} ({}\33[0m)\nMax: {:e} ({}\33[0m)\n", range.min, cell_of(range.min), range.max,
               cell_of(range.max));
    for (int step = 0; step < 80; step++)
        fmt::print("{}", cell_of(std::lerp(range.min, range.max, static_cast<float>(step) / 79)));
    fmt::print("\33[0m\n");

    print_index_header(config, header_digits, means.size());
    print_rows("  o{:02} ", values, means.size());
    const std::size_t per_strength = means.size() / static_cast<std::size_t>(config.num_strengths);
    print_index_header(config, std::span{header_digits}.subspan(1), per_strength);
    print_rows(" str{} ", means, per_strength);
}

void print_filter_bank(const BLADE_FilterBank& bank) {
    if (bank.filters.empty() || bank.num_weights() == 0) return;
    fmt::print("Filter Bank risidual variance:\n");
    print_bucket_table(
        bank, [&](std::size_t i) { return std::sqrt(static_cast<float>(bank.filters[i].residual)); },
        minmax_color_scale(true, green, red));
    fmt::print("Filter Bank sum all weights distance to 1:\n");
    print_bucket_table(
        bank, [&](std::size_t i) { return sum(bank.filters[i].weights); }, anchor_colorscale(1, true));
    if (bank.guide_filter_size != 0) {
        fmt::print("Filter Bank sum secondary weights:\n");
        print_bucket_table(
            bank, [&](std::size_t i) { return sum(bank.filters[i].weights.subspan(bank.num_input_weights())); },
            extended_unit_colorscale());
    }

    float amplitude = 0, variance = 0;
    for (const BLADE_Filter& filter : bank.filters) {
        for (const float weight : filter.weights) amplitude = std::max(amplitude, std::abs(weight));
        variance = std::max(variance, std::ranges::max(filter.variances));
    }
    fmt::print("Max filter amplitude: {:f}\nMax filter stddev: {:f}\n", amplitude, std::sqrt(variance));
    FilterPanels(bank, amplitude, std::sqrt(variance)).print();
}

void print_checkpoint_stats(const BLADE_Checkpoint& checkpoint) {
    print_sample_counts(checkpoint);
    constexpr Digit digits[] = {{"orientation", &Buckets::orientation},
                                {"coherence", &Buckets::coherence},
                                {"strength", &Buckets::strength},
                                {"SNR", &Buckets::snr},
                                {"SoE", &Buckets::soe}};
    for (const Digit& digit : digits) {
        fmt::print("Number of samples per {}:\n", digit.label);
        for (const auto& [bucket, total] :
             count_samples(checkpoint, [&](const Buckets& b) { return b.*digit.bucket; })) {
            fmt::print("\t{:2}: {:10}\n", bucket, total);
        }
    }
    fmt::print("Number of samples per coherence & strength:\n");
    for (const auto& [pair, total] : count_samples(checkpoint, [](const Buckets& b) {
             return std::pair{b.strength, b.coherence};
         })) {
        fmt::print("\tstr={}, coh={}: {:10}\n", pair.first, pair.second, total);
    }
    fmt::print("Filter Bank sample counts:\n");
    print_bucket_table(
        checkpoint, [&](std::size_t i) { return static_cast<float>(checkpoint.sample_counts[i]); },
        minmax_color_scale(true, red, green));
}

}  // namespace vantrel::BLADE
