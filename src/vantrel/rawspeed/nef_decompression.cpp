#include "vantrel/rawspeed/nef_decompression.h"

#include <algorithm>
#include <cstring>

#include "vantrel/common/cpu_simd_flags.h"
#include "vantrel/common/log.h"
#include "vantrel/rawspeed/detail/BitReader.h"
#include "vantrel/rawspeed/nef_huffman_trees.h"

namespace vantrel::ds {
namespace {

using rawspeed::BitReader;

constexpr int highest_value = 32767;
/// Samples that the vector loops take at a time.
constexpr int batch_size = 16;

/// Finds a code with one look at the next bits.
class CodeTable {
public:
    /// The symbol of a code, and the bits that the strip stores behind the code.
    struct Difference {
        std::int32_t symbol;
        std::int32_t stored_bits;
    };

    explicit CodeTable(const NefHuffmanTree& tree) {
        log::ds().debug("Max code length: {}", tree.longest_code());
        tree.for_each_code([&](std::uint8_t symbol, unsigned code, unsigned length) {
            log::ds().debug("Code: {:0{}b} = {:x}", code, length, symbol);
            const auto stored = static_cast<unsigned>((symbol & 15) - (symbol >> 4));
            const Entry entry{static_cast<std::uint8_t>(length + stored), symbol,
                              static_cast<std::uint16_t>((1U << stored) - 1)};
            std::fill_n(&entries_[code << (max_code_length - length)], 1U << (max_code_length - length), entry);
        });
    }

    Difference read(BitReader& reader) const {
        const Entry entry = entries_[reader.peek(max_code_length)];
        const std::uint32_t stored_bits = reader.peek(entry.length) & entry.mask;
        reader.skip(entry.length);
        return {entry.symbol, static_cast<std::int32_t>(stored_bits)};
    }

private:
    /// The longest code of all trees.
    static constexpr unsigned max_code_length = 11;

    struct Entry {
        /// How many bits the code and the difference behind it have together. `mask` picks out the difference.
        std::uint8_t length;
        std::uint8_t symbol;
        std::uint16_t mask;
    };
    std::array<Entry, 1 << max_code_length> entries_{};
};

/// What predicts the next sample of an even and of an odd column.
using Predictors = std::array<std::int32_t, 2>;

/// Bits that were left out count as the middle of their range. The lower half of the values stands for the negative
/// differences.
int value_of(CodeTable::Difference difference) {
    const int range = 1 << (difference.symbol & 15), step = 1 << (difference.symbol >> 4);
    const int value = difference.stored_bits * step + step / 2;
    return value < range / 2 ? value - range + (step == 1) : value;
}

void decode_nef_row(const CodeTable& codes, BitReader& reader, int col_begin, int col_end, Predictors& predictors,
                    std::uint16_t* row) {
    for (int column = col_begin; column < col_end; ++column) {
        reader.refill();
        std::int32_t& value = predictors[static_cast<std::size_t>(column & 1)];
        value += value_of(codes.read(reader));
        row[column] = static_cast<std::uint16_t>(std::clamp(value, 0, highest_value));
    }
}

template <int lanes>
struct Vectors {
    typedef std::int32_t Integers __attribute__((vector_size(4 * lanes)));
    typedef float Floats __attribute__((vector_size(4 * lanes)));
    typedef std::uint16_t Samples __attribute__((vector_size(2 * lanes)));
};

/// The same as `decode_nef_row` for one batch that begins at an even column. Reads the codes one after another, then
/// computes with vectors. Uses the vector extension of the function that it is inlined into.
template <int lanes>
[[gnu::always_inline]] inline void decode_batch(const CodeTable& codes, BitReader& reader, Predictors& predictors,
                                                std::uint16_t* samples) {
    using Integers = typename Vectors<lanes>::Integers;
    using Floats = typename Vectors<lanes>::Floats;
    Integers packed[batch_size / lanes]{};
#pragma GCC unroll 16
    for (int i = 0; i < batch_size; ++i) {
        if (i % 2 == 0) reader.refill();
        const auto [symbol, stored_bits] = codes.read(reader);
        packed[i / lanes][i % lanes] = symbol << 24 | stored_bits;
    }
    const Integers zero{};
    for (const Integers& entries : packed) {
        // Powers of two by way of a float's exponent: SSE4.1 can't shift each lane by its own count.
        const auto range =
            __builtin_convertvector(reinterpret_cast<Floats>(((entries >> 24 & 15) + 127) << 23), Integers);
        const auto step = __builtin_convertvector(reinterpret_cast<Floats>(((entries >> 28) + 127) << 23), Integers);
        const Integers value = (entries & 0xFFFF) * step + (step >> 1);
        // A comparison that holds gives -1.
        Integers sums = value < range >> 1 ? value - range - (step == 1) : value;
        const Integers before{predictors[0], predictors[1]};
        sums += before;
        if constexpr (lanes == 4) {
            sums += __builtin_shufflevector(zero, sums, 0, 0, 4, 5);
        } else {
            sums += __builtin_shufflevector(zero, sums, 0, 0, 8, 9, 10, 11, 12, 13);
            sums += __builtin_shufflevector(zero, sums, 0, 0, 0, 0, 8, 9, 10, 11);
        }
        predictors = {sums[lanes - 2], sums[lanes - 1]};
        sums = sums < 0 ? zero : sums;
        sums = sums > highest_value ? zero + highest_value : sums;
        const auto narrow = __builtin_convertvector(sums, typename Vectors<lanes>::Samples);
        std::memcpy(samples, &narrow, sizeof narrow);
        samples += lanes;
    }
}

/// With one lane, sample by sample.
template <int lanes>
[[gnu::always_inline]] inline void decode_rows(const NefCompression& compression, std::span<const std::byte> strip,
                                               NefTarget target) {
    CodeTable codes(nef_huffman_trees[compression.tree]);
    BitReader reader(strip);
    auto vertical_predictors = compression.start_values;
    const std::span curve = compression.curve;
    for (int y = 0; y < target.height; ++y) {
        if (y > 0 && y == compression.split_row) codes = CodeTable(nef_huffman_trees[compression.tree + 1]);
        std::uint16_t* row = target.samples + std::ptrdiff_t{y} * target.width;
        auto& above = vertical_predictors[static_cast<std::size_t>(y & 1)];
        Predictors predictors{above[0], above[1]};
        int column = std::min(2, target.width);
        decode_nef_row(codes, reader, 0, column, predictors, row);
        above = {static_cast<std::uint16_t>(predictors[0]), static_cast<std::uint16_t>(predictors[1])};
        if constexpr (lanes > 1) {
            // Copies that no other function sees can stay in registers.
            BitReader batch_reader = reader;
            Predictors batch_predictors = predictors;
            for (; column + batch_size <= target.width; column += batch_size) {
                decode_batch<lanes>(codes, batch_reader, batch_predictors, row + column);
            }
            reader = batch_reader;
            predictors = batch_predictors;
        }
        decode_nef_row(codes, reader, column, target.width, predictors, row);
        if (curve.empty()) continue;
        for (int x = 0; x < target.width; ++x) row[x] = curve[std::min<std::size_t>(row[x], curve.size() - 1)];
    }
}

}  // namespace

void decode_nef_image(const NefCompression& compression, std::span<const std::byte> strip, NefTarget target) {
    decode_rows<1>(compression, strip, target);
}

[[gnu::target("sse4.1")]] void decode_nef_image_sse41(const NefCompression& compression,
                                                      std::span<const std::byte> strip, NefTarget target) {
    decode_rows<4>(compression, strip, target);
}

[[gnu::target("avx2")]] void decode_nef_image_avx2(const NefCompression& compression, std::span<const std::byte> strip,
                                                   NefTarget target) {
    decode_rows<8>(compression, strip, target);
}

NefLoop* fastest_nef_loop() {
    if (cpu_simd_flags() & cpu_avx2) return decode_nef_image_avx2;
    return cpu_simd_flags() & cpu_sse41 ? decode_nef_image_sse41 : decode_nef_image;
}

}  // namespace vantrel::ds
