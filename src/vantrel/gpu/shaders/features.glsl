// Each feature of detail/effects_features.h is a bit of USED_FEATURES, which the renderer defines for each program.
// When the build checks the shaders, it isn't defined yet, and all features but the omissions are on.
#ifndef USED_FEATURES
#define USED_FEATURES FEATURES_TO_CHECK
#endif
