#include "quillfaren/ui/components/AIPanel.h"

#include <algorithm>
#include <cmath>
#include <string>

#include "kiv/layout/GridLayout.h"
#include "kiv/widgets/Label.h"
#include "kiv/widgets/Statistic.h"
#include "quillfaren/ai/EnsemblePrediction.h"
#include "quillfaren/ai/PhotoFeatures.h"

namespace quillfaren::ui::components {
namespace {

void show(kiv::Statistic& statistic, double score) {
    // Scores above 1 are possible. The gauge has room for two digits, so it shows 99 at most.
    score = std::isfinite(score) ? std::clamp(score, 0.0, 4.95) : 0;
    statistic.value = static_cast<float>(score);
    statistic.label = std::to_string(static_cast<int>(20 * score));
}

void show_nothing(kiv::Statistic& statistic) {
    statistic.value = 0;
    statistic.label = "-";
}

}  // namespace

AIPanel::AIPanel() {
    debug_name = "AIPanel";
    auto* const rows = add<kiv::Container>();
    const auto add_gauge = [&](const char* caption) {
        auto* const statistic = rows->add<kiv::Statistic>("-");
        statistic->diameter = 21;
        rows->add<kiv::Label>(caption);
        return statistic;
    };
    image_quality_statistic = add_gauge("Image Quality");
    edit_quality_statistic = add_gauge("Edit Quality");
    rows->layout_strategy = kiv::make_grid_layout({.cols = 2,
                                                   .rows = 2,
                                                   .padding = {12, 12, 12, 12},
                                                   .spacing = {6, 6},
                                                   .flexible_x = true,
                                                   .flexible_y = true,
                                                   .col_weights = {0, 1}});
    layout_strategy = kiv::make_grid_layout({.padding = {5, 5, 5, 5}, .flexible_x = true, .flexible_y = true});
}

void AIPanel::show_image_quality(const ai::PhotoFeatures& features) {
    show(*image_quality_statistic, features.image_quality());
    image_quality_statistic->color_mode = kiv::Statistic::ColorMode::red_to_green;
}

void AIPanel::show_edit_quality(const ai::EnsemblePrediction& prediction) {
    show(*edit_quality_statistic, prediction.edit_quality());
    edit_quality_statistic->color_mode = kiv::Statistic::ColorMode::blue_to_violet;
}

void AIPanel::clear_image_quality() { show_nothing(*image_quality_statistic); }
void AIPanel::clear_edit_quality() { show_nothing(*edit_quality_statistic); }

}  // namespace quillfaren::ui::components
