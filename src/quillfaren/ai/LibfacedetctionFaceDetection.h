#pragma once

#include <filesystem>
#include <optional>

#include "neural/Network.h"
#include "quillfaren/ai/DetectionModule.h"
#include "quillfaren/ai/PhotoFeatures.h"

namespace quillfaren::ai {

/// Finds faces with their eyes, nose, mouth and one ear, with the full-range BlazeFace. Takes blue, green and red, in
/// any size.
class LibfacedetctionFaceDetection final : public DetectionModule<Face, unsigned char> {
public:
    /// `folder` holds the network's file.
    explicit LibfacedetctionFaceDetection(std::filesystem::path folder) : folder_(std::move(folder)) {}

    /// Always true: without its network, the module finds no faces.
    bool load() override;
    InputSize input_size() const override { return {-1, -1}; }
    std::vector<Face> detect(const Image& image) const override;

private:
    std::filesystem::path folder_;
    std::optional<neural::Network> network_;
};

}  // namespace quillfaren::ai
