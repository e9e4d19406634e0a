#pragma once

#include "kiv/Container.h"

namespace kiv {
class Statistic;
}

namespace quillfaren {

namespace ai {
struct EnsemblePrediction;
struct PhotoFeatures;
}  // namespace ai

namespace ui::components {

/// Two gauges from 0 to 20: how good the photo is, and how good its automatic edit is expected to be. Main thread only;
/// ask for a layout after a change.
class AIPanel final : public kiv::Container {
public:
    AIPanel();

    void show_image_quality(const ai::PhotoFeatures& features);
    void show_edit_quality(const ai::EnsemblePrediction& prediction);
    void clear_image_quality();
    void clear_edit_quality();

    kiv::Statistic* image_quality_statistic = nullptr;
    kiv::Statistic* edit_quality_statistic = nullptr;
};

}  // namespace ui::components
}  // namespace quillfaren
