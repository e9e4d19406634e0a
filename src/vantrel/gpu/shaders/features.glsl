// The build has defined the features that detail/effects_features.h lists, as bits of USED_FEATURES, which come from the renderer.
#ifndef USED_FEATURES
#define USED_FEATURES FEATURES_TO_CHECK
#endif
