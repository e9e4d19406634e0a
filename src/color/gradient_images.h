#pragma once

/// Backgrounds of colour wheels and curve editors: `rgba` holds width × height pixels of four bytes, first the top row,
/// in sRGB and opaque. Colours outside sRGB are clipped.
namespace color {

/// The CIELAB plane at lightness L in the scale of labToXYZ: a grows to the right and b downwards, as x and y do in a
/// colour wheel, each from -range/2 to range/2.
void fillLabPlaneGradient(int width, int height, unsigned char* rgba, double L, double range);

/// The hue of HueChromaModel along x. The value of a curve at that hue, along y, turns the hue, multiplies the chroma
/// or multiplies the luminance.
void fillHueHueBackground(int width, int height, unsigned char* rgba, float x_min, float x_max, float y_min,
                          float y_max);
void fillHueSaturationBackground(int width, int height, unsigned char* rgba, float x_min, float x_max, float y_min,
                                 float y_max);
void fillHueLightnessBackground(int width, int height, unsigned char* rgba, float x_min, float x_max, float y_min,
                                float y_max);

}  // namespace color
