#include "quillfaren/thumbnails/detail/lossless_jpeg.h"

#include <turbojpeg.h>

#include "pipelines/vantrel_copy_u16_3d_from_interleaved_cpu.h"
#include "pipelines/vantrel_copy_u16_3d_to_interleaved_cpu.h"

namespace quillfaren::lossless_jpeg {
namespace {

using vantrel::Error;
using vantrel::Result;
using Codec = std::unique_ptr<void, void (*)(tjhandle)>;

Error codec_failure(const char* message, const Codec& codec) {
    return {.context = "thumbdb",
            .message = message,
            .code = tj3GetErrorCode(codec.get()),
            .reason = tj3GetErrorStr(codec.get())};
}

Image allocate_interleaved(int width, int height) {
    auto image = Image::interleaved(width, height, 3);
    image.allocate_host();
    return image;
}

}  // namespace

Result<Compressed> compress(const Image& image) {
    auto interleaved = allocate_interleaved(image.width(), image.height());
    // Pipelines take their input without const.
    vantrel::check_pipeline(vantrel_copy_u16_3d_to_interleaved_cpu(const_cast<Image*>(&image), &interleaved));

    const Codec codec{tj3Init(TJINIT_COMPRESS), tj3Destroy};
    tj3Set(codec.get(), TJPARAM_LOSSLESS, 1);
    tj3Set(codec.get(), TJPARAM_COLORSPACE, TJCS_RGB);
    tj3Set(codec.get(), TJPARAM_SUBSAMP, TJSAMP_444);
    unsigned char* jpeg = nullptr;
    std::size_t size_bytes = 0;
    const int code = tj3Compress16(codec.get(), interleaved.data(), image.width(), 3 * image.width(), image.height(),
                                   TJPF_RGB, &jpeg, &size_bytes);
    Compressed compressed{{reinterpret_cast<std::byte*>(jpeg), tj3Free}, size_bytes};
    if (code != 0) return codec_failure("A thumbnail can't be compressed.", codec);
    return compressed;
}

Result<Image> decompress(std::span<const std::byte> jpeg, int width, int height) {
    const Codec codec{tj3Init(TJINIT_DECOMPRESS), tj3Destroy};
    tj3Set(codec.get(), TJPARAM_STOPONWARNING, 1);
    const auto* data = reinterpret_cast<const unsigned char*>(jpeg.data());
    const auto get = [&](int parameter) { return tj3Get(codec.get(), parameter); };
    if (tj3DecompressHeader(codec.get(), data, jpeg.size()) != 0) {
        return codec_failure("Could not decompress thumbnail from db.", codec);
    }
    if (get(TJPARAM_JPEGWIDTH) != width || get(TJPARAM_JPEGHEIGHT) != height || get(TJPARAM_PRECISION) != 16) {
        return Error{.context = "thumbdb",
                     .message = "Could not decompress thumbnail from db.",
                     .reason = fmt::format("{} x {} pixels of {} bits instead of {} x {} of 16", get(TJPARAM_JPEGWIDTH),
                                           get(TJPARAM_JPEGHEIGHT), get(TJPARAM_PRECISION), width, height)};
    }
    auto interleaved = allocate_interleaved(width, height);
    if (tj3Decompress16(codec.get(), data, jpeg.size(), interleaved.data(), 3 * width, TJPF_RGB) != 0) {
        return codec_failure("Could not decompress thumbnail from db.", codec);
    }
    Image image({width, height, 3});
    image.allocate_host();
    vantrel::check_pipeline(vantrel_copy_u16_3d_from_interleaved_cpu(&interleaved, &image));
    image.set_host_dirty();
    return image;
}

}  // namespace quillfaren::lossless_jpeg
