#include "vantrel/blade/BLADE_Checkpoint.h"

#include "vantrel/blade/container.h"

namespace vantrel::BLADE {
namespace {

constexpr FileKind checkpoint_file{0x0C, "Not a BLADE checkpoint", "Not a BLADE checkpoint",
                                   "BLADE checkpoint version mismatch"};

/// Sums from different configurations can't be added, so every field must be the same.
Result<void> check_same(const BLADE_FilterBankConfig& own, const BLADE_FilterBankConfig& file) {
    Result<void> result;
    const auto compare = [&]<typename T>(T actual, T expected, std::string_view reason) {
        // The message shows floats with six decimals and truth values as digits, as std::to_string does.
        if (result && actual != expected)
            result = mismatch_error(std::to_string(actual), std::to_string(expected), reason);
    };
    compare(own.filter_size, file.filter_size, "Filter size in checkpoint differs");
    compare(own.num_taps, file.num_taps, "Number of taps in checkpoint differs");
    for (std::size_t i = 0; i < static_cast<std::size_t>(own.num_taps); i++) {
        compare(own.tap_weights[i], file.tap_weights[i], "Tap weights differ in checkpoint file");
    }
    compare(own.noise_level, file.noise_level, "Noise level for training mismatches.");
    compare(own.guide_filter_size, file.guide_filter_size, "Guide filter size in checkpoint differs");

    using Config = BLADE_FilterBankConfig;
    const auto compare_buckets = [&](auto... fields) {
        (compare(own.*fields, file.*fields, "Buckets in checkpoint differ"), ...);
    };
    compare_buckets(&Config::num_orientations, &Config::num_strengths, &Config::min_strength, &Config::max_strength,
                    &Config::num_coherences, &Config::min_coherence, &Config::max_coherence, &Config::snr_buckets,
                    &Config::num_snrs, &Config::min_snr, &Config::max_snr, &Config::soe_buckets, &Config::num_soes,
                    &Config::max_soe, &Config::quadruple);
    return result;
}

void read_content(BLADE_Reader& reader, BLADE_Checkpoint& checkpoint) {
    checkpoint.read(reader);
    const std::uint64_t counter = reader.read_u64();
    if (reader.read_u32() != checkpoint.num_filters()) reader.fail("Number of filters mismatch.");
    const std::size_t values_each = 1 + checkpoint.accumulators_per_filter();
    if (!reader.has_room_for(checkpoint.num_filters(), values_each, values_each * sizeof(double))) return;

    checkpoint.reset(checkpoint);
    checkpoint.counter = counter;
    for (std::uint64_t& count : checkpoint.sample_counts) count = reader.read_u64();
    for (double& sum : checkpoint.accumulators) sum = reader.read_f64();
}

}  // namespace

void BLADE_Checkpoint::reset(const BLADE_FilterBankConfig& config) {
    static_cast<BLADE_FilterBankConfig&>(*this) = config;
    counter = 0;
    accumulators.assign(num_filters() * accumulators_per_filter(), 0);
    sample_counts.assign(num_filters(), 0);
}

std::span<double> BLADE_Checkpoint::accumulators_of(std::size_t filter) {
    return std::span{accumulators}.subspan(filter * accumulators_per_filter(), accumulators_per_filter());
}

std::span<const double> BLADE_Checkpoint::accumulators_of(std::size_t filter) const {
    return std::span{accumulators}.subspan(filter * accumulators_per_filter(), accumulators_per_filter());
}

Result<void> load_checkpoint(const std::filesystem::path& path, BLADE_Checkpoint& checkpoint, bool verify) {
    BLADE_Checkpoint loaded;
    auto result = load_file(path, checkpoint_file, [&](BLADE_Reader& reader) { read_content(reader, loaded); });
    if (result && verify) result = check_same(checkpoint, loaded);
    if (!result) return result;
    checkpoint = std::move(loaded);
    fmt::print("Loaded checkpoint: {}\n", path.string());
    return {};
}

Result<void> save_checkpoint(const std::filesystem::path& path, const BLADE_Checkpoint& checkpoint) {
    const auto write_content = [&](BLADE_Writer& writer) {
        checkpoint.write(writer);
        writer.write_u64(checkpoint.counter);
        writer.write_u32(static_cast<std::uint32_t>(checkpoint.sample_counts.size()));
        for (const std::uint64_t count : checkpoint.sample_counts) writer.write_u64(count);
        for (const double sum : checkpoint.accumulators) writer.write_f64(sum);
    };
    constexpr std::size_t room_for_the_rest = 1024;
    const std::size_t values = checkpoint.accumulators.size() + checkpoint.sample_counts.size();
    auto saved = save_file(path, checkpoint_file, write_content,
                           values * (sizeof(double) + sizeof(BLADE_Symbol)) + room_for_the_rest);
    if (saved) fmt::print("Saved checkpoint to: {}\n", path.string());
    return saved;
}

}  // namespace vantrel::BLADE
