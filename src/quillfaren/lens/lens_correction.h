#pragma once

#include "quillfaren/lens/LensFunDatabase.h"
#include "vantrel/adjustments/AdjustmentsModel.h"

namespace quillfaren {

/// How a lens draws at one setting, for a camera of the given crop factor.
struct LensCorrection {
    float crop_factor = 1;
    vantrel::LensCorrection parameters;
};

/// What the lens was set to when the photo was taken; 0 means unknown.
struct LensSetting {
    /// Millimetres.
    float focal = 0;
    float f_number = 0;
    /// Metres.
    float distance = 0;
};

/// Interpolates between the lens's measurements.
LensCorrection get_lens_correction(const LensFunLens& lens, const LensSetting& setting);

/// Rescales a correction from the camera that the lens was measured on to the photo's camera; null when that one is
/// unknown.
LensCorrection lower_for_camera(const LensCorrection& correction, const LensFunCamera* camera);

}  // namespace quillfaren
