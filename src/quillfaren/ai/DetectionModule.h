#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "vantrel/common/HalideBuffer.h"

namespace quillfaren::ai {

/// Finds things in images. Once it is loaded, any thread may detect with it.
template <typename Detection, typename Pixel>
class DetectionModule {
public:
    using Image = vantrel::HalideBuffer<Pixel, 3>;

    /// A width or height of -1 is any size, and one of 0 tells that the module cannot be used.
    struct InputSize {
        std::int32_t width;
        std::int32_t height;
        std::int32_t channels = 3;
    };

    virtual ~DetectionModule() = default;

    /// Reads a disk. False when the module cannot be used; the reason is logged.
    virtual bool load() = 0;
    virtual InputSize input_size() const = 0;
    /// The pixels must be in main memory. Boxes lie inside the image, and their colours stay zero.
    virtual std::vector<Detection> detect(const Image& image) const = 0;

    /// No caller in the program.
    std::vector<std::vector<Detection>> detect_batch(std::span<const Image> images) const {
        std::vector<std::vector<Detection>> found;
        for (const Image& image : images) found.push_back(detect(image));
        return found;
    }
};

}  // namespace quillfaren::ai
