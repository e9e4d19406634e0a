#pragma once

#include "sample_photos/DngFile.h"
#include "sample_photos/scenes.h"

namespace sample_photos {

/// A lens at one focal length: how it bends and darkens the picture. The figures are those of the Lensfun database, in
/// its models "ptlens", "poly3" and "pa", so that a correction from there straightens the picture again.
struct Lens {
    const char* name;
    std::array<double, 4> specification;
    double focal_length_mm;
    float distortion[3];
    /// Red and blue magnification: constant and quadratic term of each.
    float red[2];
    float blue[2];
    float vignetting[3];
};

struct Camera {
    const char* make;
    const char* model;
    /// First letters of its file names.
    const char* file_prefix;
    FilterPattern filters;
    int bits;
    std::array<int, 4> black_levels;
    int white_level;
    /// Masked columns at the left and rows at the top.
    int masked_left;
    int masked_top;
    /// In electrons: what fills a pixel at ISO 100, and the noise of reading a pixel out.
    float full_well;
    float read_noise;
    /// XYZ to camera in daylight (D65) and in the light of a bulb (standard light A). The latter may be all zero.
    std::array<double, 9> daylight_matrix;
    std::array<double, 9> tungsten_matrix;
    Compression compression;
    int tile_size;
};

/// The light in the scene.
struct Light {
    double x;
    double y;
    double temperature_k;
};
inline constexpr Light tungsten{0.44757, 0.40745, 2856};
inline constexpr Light sunrise{0.3804, 0.3767, 4000};
inline constexpr Light flash{0.33242, 0.34743, 5503};
inline constexpr Light daylight{0.31271, 0.32903, 6504};
inline constexpr Light shade{0.29902, 0.31485, 7504};

struct Shot {
    SceneFn scene;
    const Camera& camera;
    const Lens& lens;
    Light light;
    /// Size of the visible picture on the sensor, before it is turned upright.
    int width;
    int height;
    /// 0 puts white surfaces half a stop below the sensor's limit.
    float exposure_ev = 0.0f;
    float f_number = 8.0f;
    double exposure_s = 1.0 / 250.0;
    int iso = 100;
    int orientation = 1;
};

/// The raw file that the camera would write. The same shot always gives the same file.
DngFile take_photo(const Shot& shot);

}  // namespace sample_photos
