#pragma once

#include <cstddef>
#include <vector>

/// Runs small convolutional networks on the processor, and reads them from their files. Knows nothing of photos.
namespace neural {

/// Rows of cells whose channels lie side by side.
struct Tensor {
    Tensor() = default;
    Tensor(int rows, int columns, int channel_count, float value = 0)
        : height(rows), width(columns), channels(channel_count), values(offset(rows, 0), value) {}

    int height = 0;
    int width = 0;
    int channels = 0;
    std::vector<float> values;

    /// The channels of one cell.
    float* at(int y, int x) { return values.data() + offset(y, x); }
    const float* at(int y, int x) const { return values.data() + offset(y, x); }

private:
    std::size_t offset(int y, int x) const {
        return static_cast<std::size_t>((std::ptrdiff_t{y} * width + x) * channels);
    }
};

}  // namespace neural
