// The shader leaves out what an edit doesn't use: a software renderer goes through both sides of every branch. KNOWN_FEATURES comes
// from the build, USED_FEATURES from the renderer. The bits are those of detail/effects_features.h.
#ifndef USED_FEATURES
#define USED_FEATURES 2047
#endif
#define PACKED_SOURCE (USED_FEATURES & 1)
#define HIGHLIGHT_MAP (USED_FEATURES & 256)
#define DEBUG_VIEWS (USED_FEATURES & 512)
#define TONE_CURVES (KNOWN_FEATURES & USED_FEATURES & 2)
#define COLOR_CHANGES (KNOWN_FEATURES & USED_FEATURES & 4)
#define LENS_CORRECTION (KNOWN_FEATURES & USED_FEATURES & 8)
#define SHARPENING (KNOWN_FEATURES & USED_FEATURES & 16)
#define COLOR_DENOISING (KNOWN_FEATURES & USED_FEATURES & 32)
#define LOCAL_TONES (KNOWN_FEATURES & USED_FEATURES & 64)
#define QUICK_DENOISING (KNOWN_FEATURES & USED_FEATURES & 1024)
#define GRADIENTS (KNOWN_FEATURES & USED_FEATURES & 128)
