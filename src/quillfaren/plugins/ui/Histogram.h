#pragma once

#include <memory>
#include <optional>

#include "quillfaren/ui/TextureToImageHandleSyncer.h"
#include "vantrel/gpu/HistogramRenderer.h"

namespace vantrel {
class Engine;
}

namespace quillfaren::plugins::ui {

/// The drawn histogram of the picture in the Develop workspace. Main thread only.
class Histogram {
public:
    explicit Histogram(vg::Context& drawing) : image_(drawing) {}

    /// Draws the histogram of the picture. The first call loads the shaders; without them there is no histogram.
    void draw(const vantrel::gpu::Texture& picture, vantrel::Engine& engine);
    kiv::ImageSpec image_spec() { return image_.image_spec(); }

private:
    bool load(vantrel::Engine& engine);

    bool loaded_ = false;
    std::optional<vantrel::gpu::HistogramRenderer> renderer_;
    std::shared_ptr<vantrel::gpu::Texture> drawing_;
    TextureToImageHandleSyncer image_;
};

}  // namespace quillfaren::plugins::ui
