#include "vantrel/blade/BLADE_FilterBank.h"

#include <algorithm>

#include "vantrel/blade/container.h"

namespace vantrel::BLADE {
namespace {

constexpr FileKind bank_file{0xFB, "Not a BLADE file", "Not a blade FilterBank",
                             "Not the correct version of FilterBank"};

/// `size` × `size` weights of each filter, from its weight `first` on.
HalideBuffer<float, 3> gather_weights(const std::vector<BLADE_Filter>& filters, std::size_t first, int size) {
    if (size == 0) return {};
    HalideBuffer<float, 3> buffer({size, size, static_cast<std::int32_t>(filters.size())});
    buffer.allocate_host();
    float* next = buffer.data();
    for (const BLADE_Filter& filter : filters) next = std::copy_n(&filter.weights[first], size * size, next);
    buffer.set_host_dirty();
    return buffer;
}

}  // namespace

void BLADE_FilterBank::resize_filters(const BLADE_FilterBankConfig& config) {
    static_cast<BLADE_FilterBankConfig&>(*this) = config;
    const std::size_t count = num_weights();
    filter_data_.assign(2 * count * num_filters(), 0);
    filters.resize(num_filters());
    std::span rest{filter_data_};
    for (BLADE_Filter& filter : filters) {
        filter = {.weights = rest.first(count), .variances = rest.subspan(count, count)};
        rest = rest.subspan(2 * count);
    }
}

void BLADE_FilterBank::update_halide_buffers() {
    tap_weights_buffer_ = TapWeights({num_taps});
    tap_weights_buffer_.allocate_host();
    std::copy_n(tap_weights.begin(), num_taps, tap_weights_buffer_.data());
    tap_weights_buffer_.set_host_dirty();
    input_filter_bank_ = gather_weights(filters, 0, filter_size);
    guide_filter_bank_ = gather_weights(filters, num_input_weights(), guide_filter_size);
}

void BLADE_FilterBank::read(BLADE_Reader& reader) {
    BLADE_FilterBankConfig config;
    config.read(reader);
    if (!reader.has_room_for(config.num_filters(), 3, (2 * config.num_weights() + 1) * sizeof(float))) return;
    resize_filters(config);
    for (BLADE_Filter& filter : filters) {
        reader.read_f32_array(filter.weights);
        reader.read_f32_array(filter.variances);
        filter.residual = reader.read_f32();
    }
    update_halide_buffers();
}

void BLADE_FilterBank::write(BLADE_Writer& writer) const {
    BLADE_FilterBankConfig::write(writer);
    for (const BLADE_Filter& filter : filters) {
        writer.write_f32_array(filter.weights);
        writer.write_f32_array(filter.variances);
        writer.write_f32(static_cast<float>(filter.residual));
    }
}

Result<BLADE_FilterBank> load_filter_bank(const std::filesystem::path& path) {
    BLADE_FilterBank bank;
    const auto loaded = load_file(path, bank_file, [&](BLADE_Reader& reader) { bank.read(reader); });
    if (!loaded) return loaded.error();
    return bank;
}

Result<void> save_filter_bank(const std::filesystem::path& path, const BLADE_FilterBank& bank) {
    auto saved = save_file(path, bank_file, [&](BLADE_Writer& writer) { bank.write(writer); });
    if (saved) fmt::print("Saved filter: {}\n", path.string());
    return saved;
}

}  // namespace vantrel::BLADE
