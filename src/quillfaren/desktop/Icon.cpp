#include "quillfaren/desktop/Icon.h"

#include <png.h>

namespace quillfaren {

vantrel::Result<Icon> load_icon(const std::filesystem::path& file) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    const auto failure = [&] {
        vantrel::Error error{.context = "icon", .message = "Cannot read " + file.string(), .reason = image.message};
        png_image_free(&image);
        return error;
    };
    if (!png_image_begin_read_from_file(&image, file.c_str())) return failure();
    constexpr std::uint32_t max_side = 4096;
    if (image.width > max_side || image.height > max_side) return failure();
    image.format = PNG_FORMAT_RGBA;
    Icon icon{.width = image.width, .height = image.height};
    icon.rgba.resize(PNG_IMAGE_SIZE(image));
    if (!png_image_finish_read(&image, nullptr, icon.rgba.data(), 0, nullptr)) return failure();
    return icon;
}

}  // namespace quillfaren
