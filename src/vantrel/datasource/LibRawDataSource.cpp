#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <limits>
#include <string_view>
#include <utility>

#include "color/colorimetry.h"
#include "pipelines/vantrel_copy_u16_3d_from_interleaved_cpu.h"
#include "pipelines/vantrel_copy_u16_3d_from_interleaved_gpu.h"
#include "vantrel/common/compute_api.h"
#include "vantrel/common/log.h"
#include "vantrel/datasource/LibRawStream.h"
#include "vantrel/datasource/detail/lossless_tiles.h"
#include "vantrel/datasource/detail/pseudo_inverse.h"
#include "vantrel/datasource/detail/steps.h"
#include "vantrel/datasource/detail/uncompressed_tiles.h"
#include "vantrel/image_processing/Demosaic.h"
#include "vantrel/image_processing/shrink_mosaic.h"

namespace vantrel::ds {
namespace {

using image_processing::CfaKind;
using image_processing::CfaLayout;

class Processor : public LibRaw {
public:
    // Older versions keep this to themselves and their derived classes.
    using LibRaw::adjust_bl;

    /// Lets `unpack` read the mosaics of DNG files several times faster. To be called once the file, which must outlive
    /// the unpacking, is open.
    void use_faster_reader(std::span<const std::byte> file) {
        const auto& layout = libraw_internal_data.unpacker_data;
        if (imgdata.idata.filters == 0 || layout.tiff_samples != 1) return;
        file_ = file;
        if (decoder_name() == "lossless_dng_load_raw()") {
            slow_reader_ = std::exchange(load_raw, static_cast<Reader>(&Processor::read_lossless));
        } else if (is_uncompressed_dng() && layout.tiff_bps <= 16) {
            load_raw = static_cast<Reader>(&Processor::read_uncompressed);
        }
    }

    /// Versions before 0.21 read uncompressed tiles as if they were strips. Reads those again that `use_faster_reader`
    /// has left to LibRaw: images with all colours in each pixel.
    Result<void> mend_tiles(std::span<const std::byte> file) {
        auto* image = imgdata.rawdata.color4_image;
        if (decoder_name() != "packed_dng_load_raw()" || !is_tiled() || !image) return {};
        return read_uncompressed_tiles(file, uncompressed_tiles(imgdata.idata.colors), imgdata.color.curve,
                                       sample_rows(&image[0][0], 4));
    }

private:
    using Reader = void (LibRaw::*)();

    std::string_view decoder_name() {
        libraw_decoder_info_t decoder{};
        get_decoder_info(&decoder);
        return decoder.decoder_name;
    }
    bool is_uncompressed_dng() {
        return decoder_name() == "packed_dng_load_raw()" || decoder_name() == "packed_tiled_dng_load_raw()";
    }
    bool is_tiled() const {
        return libraw_internal_data.unpacker_data.tile_length < std::numeric_limits<std::int32_t>::max();
    }

    int tile_width() const {
        const unsigned width = libraw_internal_data.unpacker_data.tile_width;
        return is_tiled() ? static_cast<int>(std::min(width, 65536u)) : imgdata.sizes.raw_width;
    }
    int tile_height() const {
        const unsigned height = libraw_internal_data.unpacker_data.tile_length;
        return is_tiled() ? static_cast<int>(std::min(height, 65536u)) : imgdata.sizes.raw_height;
    }
    UncompressedTiles uncompressed_tiles(int samples_per_pixel) const {
        const auto& layout = libraw_internal_data.unpacker_data;
        return {.offset = static_cast<std::uint64_t>(layout.data_offset),
                .big_endian = layout.order == 0x4D4D,
                .tile_width = tile_width(),
                .tile_height = tile_height(),
                .bits = static_cast<int>(std::min(layout.tiff_bps, 255u)),
                .samples_per_pixel = samples_per_pixel};
    }
    SampleRows sample_rows(std::uint16_t* first, int pixel_stride) const {
        const auto& sizes = imgdata.sizes;
        return {.first = first,
                .width = sizes.raw_width,
                .height = sizes.raw_height,
                .pixel_stride = pixel_stride,
                .row_stride = static_cast<std::ptrdiff_t>(sizes.raw_pitch / sizeof(std::uint16_t))};
    }

    // `unpack` calls these two, and catches what they throw.

    void read_lossless() {
        const auto& layout = libraw_internal_data.unpacker_data;
        const LosslessTiles tiles{.offset = static_cast<std::uint64_t>(layout.data_offset),
                                  .is_single = !is_tiled(),
                                  .big_endian = layout.order == 0x4D4D,
                                  .tile_width = tile_width(),
                                  .tile_height = tile_height()};
        const SampleRows rows = sample_rows(imgdata.rawdata.raw_image, 1);
        if (rows.first && read_lossless_tiles(file_, tiles, imgdata.color.curve, rows)) return;
        // It knows more kinds of JPEGs, and shows what there is of a damaged one.
        (this->*slow_reader_)();
    }

    void read_uncompressed() {
        const SampleRows rows = sample_rows(imgdata.rawdata.raw_image, 1);
        if (rows.first && read_uncompressed_tiles(file_, uncompressed_tiles(1), imgdata.color.curve, rows)) return;
        throw LIBRAW_EXCEPTION_IO_EOF;
    }

    std::span<const std::byte> file_;
    Reader slow_reader_ = nullptr;
};

/// An opened and unpacked raw file.
struct LibRaw_LBP : LoadingByProduct {
    explicit LibRaw_LBP(std::span<const std::byte> file) : stream(file) {}

    /// The processor keeps a pointer to the stream, and the stream one to the file.
    std::optional<MappedFile> mapped_file;
    LibRawStream stream;
    std::unique_ptr<Processor> processor = std::make_unique<Processor>();
    CfaLayout cfa;
    /// For LibRaw's own processing, which may still change the size: it turns the images of diagonal sensors upright.
    ColorInfo colors;
};

Error libraw_error(const char* message, int code) {
    return {.context = "libraw", .message = message, .code = code, .reason = libraw_strerror(code)};
}

// ---- The sensor's filters ----------------------------------------------------------------------------------------

/// LibRaw numbers the filters: 0 red, 1 the green beside red, 2 blue, 3 the green beside blue.
CfaLayout find_bayer_layout(LibRaw& raw) {
    if (std::memcmp(raw.imgdata.idata.cdesc, "RGBG", 4) != 0) return {};
    const auto color = [&](int row, int column) { return raw.COLOR(row, column); };
    static constexpr std::array<std::array<int, 4>, 4> cells = {
        {{0, 1, 3, 2}, {1, 0, 2, 3}, {3, 2, 0, 1}, {2, 3, 1, 0}}};
    const auto* cell = std::ranges::find(cells, std::array{color(0, 0), color(0, 1), color(1, 0), color(1, 1)});
    if (cell == cells.end()) return {};
    // Sensors turned by 45 degrees and patterns of more than two rows can begin like a Bayer pattern.
    for (int row = 0; row < 8; ++row) {
        for (int column = 0; column < 8; ++column) {
            if (color(row, column) != color(row % 2, column % 2)) return {};
        }
    }
    const auto phase = static_cast<int>(cell - cells.begin());
    return {CfaKind::bayer, phase % 2, phase / 2};
}

CfaLayout find_xtrans_layout(LibRaw& raw) {
    static constexpr int reference[3][6] = {{1, 2, 0, 1, 0, 2}, {0, 1, 1, 2, 1, 1}, {2, 1, 1, 0, 1, 1}};
    for (int x = 0; x < 6; ++x) {
        for (int y = 0; y < 6; ++y) {
            bool matches = true;
            for (int row = 0; row < 3; ++row) {
                for (int column = 0; column < 6; ++column) {
                    matches = matches && raw.fcol(y + row, x + column) == reference[row][column];
                }
            }
            if (!matches) continue;
            log::ds().debug("Found XTrans filter at offset {},{}", x, y);
            return {CfaKind::xtrans, x, y};
        }
    }
    return {};
}

/// What the engine can demosaic itself; LibRaw has to develop everything else.
CfaLayout find_cfa_layout(LibRaw& raw) {
    if (raw.imgdata.rawdata.raw_image == nullptr) return {};
    if (raw.imgdata.idata.filters > 999) return find_bayer_layout(raw);
    if (raw.imgdata.idata.filters == 9) return find_xtrans_layout(raw);
    return {};
}

// ---- Levels and colours ------------------------------------------------------------------------------------------

struct Levels {
    std::array<std::uint16_t, 4> black;
    std::uint16_t white;

    int highest_black() const { return *std::ranges::max_element(black); }
};

/// Needs `adjust_bl()` to have been called.
Levels read_levels(const libraw_colordata_t& color) {
    const auto to_16_bits = [](auto level) {
        return static_cast<std::uint16_t>(std::clamp<std::int64_t>(static_cast<std::int64_t>(level), 0, 65535));
    };
    Levels levels{};
    std::ranges::transform(std::span{color.cblack}.first<4>(), levels.black.begin(), to_16_bits);
    if (color.linear_max[0] != 0) {
        levels.white = to_16_bits(color.linear_max[0]);
    } else if (color.maximum != 0) {
        levels.white = to_16_bits(color.maximum);
    } else {
        levels.white = to_16_bits(1u << std::min(color.raw_bps, 16u));
    }
    return levels;
}

void read_colors(const libraw_data_t& data, ColorInfo& info) {
    const auto& color = data.color;
    const int channels = data.idata.colors;
    log::ds().debug("Channels: {}", channels);
    if (channels < 3 || channels > 4) {
        // A sensor without filters: the same value in red, green and blue has to stay grey.
        info.set_linear_srgb();
        return;
    }
    const ChannelVector wb = Eigen::Map<const Eigen::Vector4f>(color.cam_mul).head(channels);
    log::ds().debug("WB: {} {} {}", wb[0], wb[1], wb[2]);

    using RowMajor = Eigen::Matrix<float, 4, 3, Eigen::RowMajor>;
    const auto matrix_from = [&](const float(&rows)[4][3]) -> ColorMatrix {
        return Eigen::Map<const RowMajor>(&rows[0][0]).topRows(channels);
    };
    const auto& dng = color.dng_color;
    const bool has_first = dng[0].colormatrix[1][1] != 0.0f;
    const bool has_second = dng[1].colormatrix[1][1] != 0.0f;
    if (has_first && has_second) {
        info.set_color_matrices(matrix_from(dng[0].colormatrix), dng[0].illuminant, matrix_from(dng[1].colormatrix),
                                dng[1].illuminant, wb);
        return;
    }
    if (has_first || has_second) {
        const auto& only = has_first ? dng[0] : dng[1];
        info.set_color_matrix(matrix_from(only.colormatrix), only.illuminant, wb);
        return;
    }

    constexpr std::uint16_t d65 = 21;
    ColorMatrix xyz_to_camera = matrix_from(color.cam_xyz);
    if (xyz_to_camera.isZero(0.0f)) {
        const Eigen::Map<const Eigen::Matrix<float, 3, 4, Eigen::RowMajor>> camera_to_srgb(&color.rgb_cam[0][0]);
        if (camera_to_srgb.leftCols(channels).isZero(0.0f)) {
            info.set_default(channels);
            return;
        }
        const ColorMatrix camera_to_xyz_transposed =
            (color::linearSRGBToXYZMatrix().cast<float>() * camera_to_srgb.leftCols(channels)).transpose();
        xyz_to_camera = pseudo_inverse(camera_to_xyz_transposed).transpose();
    }
    info.set_color_matrix(xyz_to_camera, d65, wb);
}

// ---- LibRaw's own processing -------------------------------------------------------------------------------------

/// Linear camera colours with white at 65535, neither white-balanced nor turned.
void set_plain_processing(libraw_output_params_t& parameters, const libraw_colordata_t& color) {
    parameters.output_bps = 16;
    parameters.gamm[0] = parameters.gamm[1] = 1.0;
    parameters.no_interpolation = 0;
    parameters.no_auto_bright = 1;
    parameters.use_camera_wb = 0;
    std::ranges::fill(parameters.user_mul, 1.0f);
    parameters.output_color = 0;
    parameters.user_flip = 0;
    parameters.user_qual = 0;
    // Otherwise white depends on the brightest pixel of the photo.
    parameters.adjust_maximum_thr = 0.0f;
    // White above the black level. Left to itself, LibRaw takes off only the black level that all channels share.
    const Levels levels = read_levels(color);
    parameters.user_sat = std::max(1, levels.white - levels.highest_black());
}

StepResult develop_with_libraw(DataSource& source, LibRaw& raw, const ColorInfo& colors) {
    log::ds().warn("Demosaicing {} with libraw: will be *very* slow.", source.path.filename().string());
    set_plain_processing(raw.imgdata.params, raw.imgdata.color);
    const int failure = raw.dcraw_process();
    if (failure != LIBRAW_SUCCESS) return libraw_error("dcraw_process failed", failure);

    const int width = raw.imgdata.sizes.width;
    const int height = raw.imgdata.sizes.height;
    source.color_info = colors;
    source.color_info->width = width;
    source.color_info->height = height;
    auto image = allocate_full_color(width, height, true);
    if (!image) return image.error();

    auto* pixels = raw.imgdata.image;
    if (raw.imgdata.idata.colors == 1) {
        std::for_each_n(pixels, std::int64_t{width} * height, [](auto& pixel) { pixel[1] = pixel[2] = pixel[0]; });
    }
    auto interleaved = FullColorImage::interleaved(width, height, 4);
    interleaved.host = reinterpret_cast<std::uint8_t*>(pixels);
    interleaved.set_host_dirty();
    const int copy_failure = selected_compute_api() == ComputeAPI::None
                                 ? vantrel_copy_u16_3d_from_interleaved_cpu(&interleaved, &*image)
                                 : vantrel_copy_u16_3d_from_interleaved_gpu(&interleaved, &*image);
    if (copy_failure != 0) {
        return Error{.context = "libraw",
                     .message = "failed to deinterleave",
                     .code = copy_failure,
                     .reason = "halide pipeline error"};
    }
    return std::make_unique<LBP_FCImageU16>(*std::move(image));
}

/// A view of the visible rows with the sensor's borders at both sides; (0, 0) is the first visible pixel.
Result<HalideBuffer<std::uint16_t, 2>> view_of_samples(const libraw_rawdata_t& raw) {
    const auto& sizes = raw.sizes;
    const int row_stride = static_cast<int>(sizes.raw_pitch / sizeof(std::uint16_t));
    if (sizes.left_margin + sizes.width > sizes.raw_width || sizes.top_margin + sizes.height > sizes.raw_height ||
        row_stride < sizes.raw_width) {
        return Error{.context = "libraw",
                     .message = "The photo lies outside the sensor.",
                     .reason = fmt::format("{} x {} at {}, {} of {} x {}", sizes.width, sizes.height, sizes.left_margin,
                                           sizes.top_margin, sizes.raw_width, sizes.raw_height)};
    }
    HalideBuffer<std::uint16_t, 2> view({sizes.raw_width, sizes.height});
    view.dim[0].min = -sizes.left_margin;
    view.dim[1].stride = row_stride;
    view.host = reinterpret_cast<std::uint8_t*>(raw.raw_image + std::ptrdiff_t{row_stride} * sizes.top_margin);
    view.set_host_dirty();
    return view;
}

/// Everything but the output.
Result<image_processing::DemosaicTask> describe_mosaic(const libraw_data_t& data, const CfaLayout& cfa) {
    auto samples = view_of_samples(data.rawdata);
    if (!samples) return samples.error();
    const Levels levels = read_levels(data.color);
    return image_processing::DemosaicTask{.raw_buffer = *std::move(samples),
                                          .cfa = cfa,
                                          .black_levels = levels.black,
                                          .white_point = levels.white,
                                          .output = {}};
}

Result<FullColorImage> take_eighth_of_mosaic(DataSource& source, LoadingByProduct& product) {
    const auto& decoded = static_cast<const LibRaw_LBP&>(product);
    auto task = describe_mosaic(decoded.processor->imgdata, decoded.cfa);
    if (!task) return task.error();
    constexpr int factor = image_processing::shrink_factor;
    auto output = allocate_full_color(source.color_info->width / factor, source.color_info->height / factor, false);
    if (!output) return output.error();
    task->output = *std::move(output);
    image_processing::shrink_mosaic(*task);
    return std::move(task->output);
}

}  // namespace

StepResult step_libraw_decode(DataSource& source, LoadingByProduct* previous) {
    auto& mapped = static_cast<LBP_MappedFile&>(*previous);
    auto product = std::make_unique<LibRaw_LBP>(mapped.file.bytes());
    Processor& raw = *product->processor;
    raw.set_dataerror_handler(
        [](void*, const char*, auto offset) { log::ds().warn("Raw data is damaged near byte {}.", offset); }, nullptr);
    int failure = raw.open_datastream(&product->stream);
    if (failure != LIBRAW_SUCCESS)
        return libraw_error("The file is damaged, or no raw photo of a known camera.", failure);
    product->stream.allow_unlimited_reads();
    raw.use_faster_reader(mapped.file.bytes());
    failure = raw.unpack();
    if (failure != LIBRAW_SUCCESS) return libraw_error("The photo is damaged", failure);
    const auto mended = raw.mend_tiles(mapped.file.bytes());
    if (!mended) return mended.error();
    if (const auto whole = check_whole(mapped.file); !whole) return whole.error();
    raw.adjust_bl();

    const auto& data = raw.imgdata;
    ColorInfo info;
    info.width = data.sizes.width;
    info.height = data.sizes.height;
    read_colors(data, info);

    product->cfa = find_cfa_layout(raw);
    if (data.idata.filters == 9 && product->cfa.kind == CfaKind::unsupported) {
        // LibRaw searches such a pattern for what only the genuine one has, and never ends.
        return Error{.context = "libraw", .message = "The sensor's color filters are unknown."};
    }
    const Levels levels = read_levels(data.color);
    log::ds().debug("Black: {}, White: {}", levels.highest_black(), levels.white);
    if (product->cfa.kind == CfaKind::bayer) {
        info.expansion_factor = image_processing::expansion_factor(levels.highest_black(), levels.white);
    }
    source.mosaic = product->cfa;
    const bool is_mosaic = product->cfa.kind != CfaKind::unsupported;
    if (is_mosaic) {
        source.color_info = info;
    } else {
        product->colors = info;
        // LibRaw's own processing runs on the processor and would keep the device waiting.
        source.steps[2].halide_device = false;
    }
    const bool is_large = std::min(info.width, info.height) >= image_processing::shrink_factor;
    source.take_eighth = is_mosaic && is_large ? take_eighth_of_mosaic : nullptr;

    product->mapped_file = std::move(mapped.file);
    product->ram_bytes = sizeof(LibRaw) + std::uint64_t{2} * data.rawdata.sizes.iheight * data.rawdata.sizes.iwidth;
    return product;
}

StepResult step_libraw_demosaic(DataSource& source, LoadingByProduct* previous) {
    auto& decoded = static_cast<LibRaw_LBP&>(*previous);
    const std::unique_ptr<Processor> raw = std::move(decoded.processor);
    if (decoded.cfa.kind == CfaKind::unsupported) return develop_with_libraw(source, *raw, decoded.colors);

    auto task = describe_mosaic(raw->imgdata, decoded.cfa);
    if (!task) return task.error();
    auto output = allocate_full_color(raw->imgdata.sizes.width, raw->imgdata.sizes.height, true);
    if (!output) return output.error();
    task->output = *std::move(output);
    const auto done = image_processing::demosaic_uint16(*task, source.path.filename().string());
    if (!done) return done.error();
    return std::make_unique<LBP_FCImageU16>(std::move(task->output));
}

DataSource make_libraw_data_source(std::filesystem::path path) {
    DataSource source = make_raw_file_data_source(nullptr, std::move(path));
    source.steps[1].fn = step_libraw_decode;
    source.steps[2].fn = step_libraw_demosaic;
    source.take_image = take_fc_image_u16;
    source.decoder = DecoderKind::libraw;
    return source;
}

}  // namespace vantrel::ds
