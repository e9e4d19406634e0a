#pragma once

#include <cstdint>

/// Numbers from the TIFF and DNG standards.
namespace rawspeed::dng {

enum Tag : std::uint16_t {
    new_subfile_type = 254,
    image_width = 256,
    image_length = 257,
    bits_per_sample = 258,
    compression = 259,
    photometric_interpretation = 262,
    make = 271,
    model = 272,
    strip_offsets = 273,
    samples_per_pixel = 277,
    rows_per_strip = 278,
    planar_configuration = 284,
    predictor = 317,
    tile_width = 322,
    tile_length = 323,
    tile_offsets = 324,
    sample_format = 339,
    cfa_repeat_pattern_dim = 33421,
    cfa_pattern = 33422,
    dng_version = 50706,
    unique_camera_model = 50708,
    cfa_plane_color = 50710,
    cfa_layout = 50711,
    linearization_table = 50712,
    black_level_repeat_dim = 50713,
    black_level = 50714,
    black_level_delta_h = 50715,
    black_level_delta_v = 50716,
    white_level = 50717,
    default_scale = 50718,
    default_crop_origin = 50719,
    default_crop_size = 50720,
    color_matrix_1 = 50721,
    active_area = 50829,
    row_interleave_factor = 50975,
    opcode_list_1 = 51008,
    opcode_list_2 = 51009,
    opcode_list_3 = 51022,
    column_interleave_factor = 52547,
};

inline constexpr std::uint32_t photometric_cfa = 32803;
inline constexpr std::uint32_t photometric_linear_raw = 34892;

/// A value of `sample_format`.
inline constexpr std::uint32_t floating_point = 3;

inline constexpr std::uint32_t uncompressed = 1;
inline constexpr std::uint32_t lossless_jpeg = 7;
inline constexpr std::uint32_t deflate = 8;
/// Only in GoPro's files.
inline constexpr std::uint32_t vc5 = 9;
inline constexpr std::uint32_t lossy_jpeg = 34892;
inline constexpr std::uint32_t jpeg_xl = 52546;

}  // namespace rawspeed::dng
