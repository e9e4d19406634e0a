#pragma once

#include "vantrel/common/HalideBuffer.h"
#include "vantrel/common/MappedFile.h"
#include "vantrel/datasource/DataSource.h"

/// The loading steps and what they hand to each other.
namespace vantrel::ds {

using StepResult = Result<std::unique_ptr<LoadingByProduct>>;
using FullColorImage = HalideBuffer<std::uint16_t, 3>;

/// Made by "load_file", read by every decoder.
struct LBP_MappedFile : LoadingByProduct {
    explicit LBP_MappedFile(MappedFile mapped) : file(std::move(mapped)) { ram_bytes = file.bytes().size(); }

    MappedFile file;
};

/// Made by every "demosaic".
struct LBP_FCImageU16 : LoadingByProduct {
    explicit LBP_FCImageU16(FullColorImage full_color) : image(std::move(full_color)) {
        const auto [host_bytes, device_bytes] = image.memory_usage();
        ram_bytes = host_bytes;
        vram_bytes = device_bytes;
    }

    FullColorImage image;
};

StepResult step_memory_map_file(DataSource& source, LoadingByProduct* previous);
Result<FullColorImage> take_fc_image_u16(DataSource& source, LoadingByProduct& last);

/// An error when parts of the file got lost while a decoder read it.
Result<void> check_whole(const MappedFile& file);

// The decode steps take the LBP_MappedFile. Those of raw files hand their samples over as decoded.h tells.

StepResult step_rawspeed_decode(DataSource& source, LoadingByProduct* previous);
StepResult step_libraw_decode(DataSource& source, LoadingByProduct* previous);
StepResult step_vantrel_nef_decompress(DataSource& source, LoadingByProduct* previous);

StepResult step_jpeg_decode(DataSource& source, LoadingByProduct* previous);
/// The "demosaic" step for a decoded JPEG.
StepResult step_jpeg_to_linear(DataSource& source, LoadingByProduct* previous);

/// A planar image in main memory or, when `on_device` is set and a compute device is selected, on that device alone.
/// Fails for sizes that image pipelines cannot address, and when memory is short.
Result<FullColorImage> allocate_full_color(int width, int height, bool on_device);

}  // namespace vantrel::ds
