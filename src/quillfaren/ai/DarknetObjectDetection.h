#pragma once

#include <filesystem>
#include <optional>

#include "neural/Network.h"
#include "quillfaren/ai/DetectionModule.h"
#include "quillfaren/ai/PhotoFeatures.h"

namespace quillfaren::ai {

/// Finds persons and the other classes of COCO, with SSDLite on MobileNetV2. Takes planar red, green and blue from 0 to
/// 1, in exactly its input size.
class DarknetObjectDetection final : public DetectionModule<DetectedObject, float> {
public:
    /// `folder` holds the network's files.
    explicit DarknetObjectDetection(std::filesystem::path folder) : folder_(std::move(folder)) {}

    bool load() override;
    InputSize input_size() const override;
    std::vector<DetectedObject> detect(const Image& image) const override;

private:
    std::filesystem::path folder_;
    std::optional<neural::Network> network_;
    /// Top, left, bottom and right of each box that the network starts from.
    std::vector<float> anchors_;
};

}  // namespace quillfaren::ai
