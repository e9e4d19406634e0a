#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace vantrel::ds {

/// A complete prefix code for the differences between samples. A symbol's low four bits tell how many bits the
/// difference has. Its high four bits tell how many of the difference's lowest bits aren't stored.
struct NefHuffmanTree {
    /// For the lengths 1 to 16.
    std::array<std::uint8_t, 16> code_counts;
    /// In the order of their codes.
    std::array<std::uint8_t, 16> symbols;

    std::size_t longest_code() const {
        std::size_t length = code_counts.size();
        while (code_counts[length - 1] == 0) --length;
        return length;
    }

    /// Calls `visit(symbol, code, length)` for each code.
    template <typename Visit>
    void for_each_code(const Visit& visit) const {
        std::size_t symbol = 0;
        unsigned code = 0;
        for (unsigned length = 1; length <= code_counts.size(); ++length, code *= 2) {
            for (int i = 0; i < code_counts[length - 1]; ++i) visit(symbols[symbol++], code++, length);
        }
    }
};

/// For 12 bits: lossy, lossy from the split row on, lossless. Then the same for 14 bits.
inline constexpr NefHuffmanTree nef_huffman_trees[] = {
    {{0, 1, 5, 1, 1, 1, 1, 1, 1, 2}, {5, 4, 3, 6, 2, 7, 1, 0, 8, 9, 11, 10, 12, 0}},
    {{0, 1, 5, 1, 1, 1, 1, 1, 1, 2}, {57, 90, 56, 39, 22, 5, 4, 3, 2, 1, 0, 11, 12, 12}},
    {{0, 1, 4, 2, 3, 1, 2}, {5, 4, 6, 3, 7, 2, 8, 1, 9, 0, 10, 11, 12}},
    {{0, 1, 4, 3, 1, 1, 1, 1, 1, 2}, {5, 6, 4, 7, 8, 3, 9, 2, 1, 0, 10, 11, 12, 13, 14}},
    {{0, 1, 5, 1, 1, 1, 1, 1, 1, 1, 2}, {8, 92, 75, 58, 41, 7, 6, 5, 4, 3, 2, 1, 0, 13, 14}},
    {{0, 1, 4, 2, 2, 3, 1, 2}, {7, 6, 8, 5, 9, 4, 10, 3, 11, 12, 2, 0, 1, 13, 14}},
};

}  // namespace vantrel::ds
