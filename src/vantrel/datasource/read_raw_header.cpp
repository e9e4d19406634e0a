#include "vantrel/datasource/read_raw_header.h"

#include "vantrel/datasource/LibRawFile.h"

namespace vantrel::ds {
namespace {

using rawspeed::Point;
using rawspeed::SitePattern;

std::optional<rawspeed::Camera> describe_camera(LibRawFile& file) {
    const auto cfa = file.find_filters();
    if (cfa.kind != image_processing::CfaKind::bayer) return std::nullopt;
    rawspeed::Camera camera;
    camera.crop = file.visible_area();
    const Point red{camera.crop.origin.x + cfa.offset_x, camera.crop.origin.y + cfa.offset_y};
    const auto from_red = [&](std::vector<int> cell) {
        return SitePattern{{2, 2}, std::move(cell)}.seen_from({-red.x, -red.y});
    };
    camera.cfa = {from_red({0, 1, 1, 2})};
    const SensorLevels levels = file.read_levels();
    const auto& black = levels.black;
    camera.sensors = {
        {.black_levels = from_red({black[0], black[1], black[3], black[2]}), .white_level = levels.white}};
    return camera;
}

}  // namespace

std::optional<rawspeed::RawHeader> read_raw_header(std::span<const std::byte> bytes) {
    const auto opened = LibRawFile::open(bytes);
    if (!opened) return std::nullopt;
    LibRawFile& file = **opened;
    rawspeed::RawHeader header{.frame_size = file.frame_size(),
                               .visible_area = file.visible_area(),
                               .decoder_name = std::string(file.decoder_name()),
                               .has_square_pixels = file.has_square_pixels(),
                               .camera = describe_camera(file)};
    if (file.imgdata.idata.colors == 3) {
        const auto matrix = file.daylight_matrix();
        for (int i = 0; i < 9; ++i) header.color_matrix.push_back(matrix(i / 3, i % 3));
        header.wb_coefficients.assign(file.imgdata.color.cam_mul, file.imgdata.color.cam_mul + 3);
    }
    return header;
}

}  // namespace vantrel::ds
