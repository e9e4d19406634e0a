#pragma once

#include "quillfaren/ai/ensemble.h"

/// Between the predictors and the settings of an edit. Any thread.
namespace quillfaren::ai {

struct AutomaticEdit {
    /// The photo's bright end.
    float white_level = 1;
    /// Together with the white level, which brightens too, it gives the predicted correction.
    float base_exposure = 0;
    Eigen::Vector2d source_illuminant;
    EnsemblePrediction prediction;
};

/// The features must be complete. Fails when the prediction is no light or no exposure.
vantrel::Result<AutomaticEdit> suggest_edit(const PhotoFeatures& features, const LearnedParameters& learned);

/// What the edit teaches, as it looks on the screen.
vantrel::Result<LearnedParameters> learn_from_edit(const PhotoFeatures& features,
                                                   vantrel::AdjustmentsModel adjustments);

}  // namespace quillfaren::ai
