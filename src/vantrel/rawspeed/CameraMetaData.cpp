#include "vantrel/rawspeed/CameraMetaData.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <pugixml.hpp>
#include <sstream>

#include "vantrel/common/log.h"
#include "vantrel/common/read_file.h"

namespace rawspeed {
namespace {

using vantrel::Error;
using vantrel::Result;

Error damaged(std::string reason) {
    return {.context = "rawspeed", .message = "The camera database is damaged.", .reason = std::move(reason)};
}

/// Values with blanks between them; none when there is anything else.
template <typename T>
std::vector<T> read_list(const char* text) {
    std::istringstream stream(text);
    stream.imbue(std::locale::classic());
    const std::vector<T> values{std::istream_iterator<T>(stream), {}};
    return stream.eof() ? values : std::vector<T>{};
}

/// Rows of the letters R, G and B. There are as many rows as letters in each.
std::optional<ColorFilterArray> read_pattern(const char* text) {
    const auto rows = read_list<std::string>(text);
    if (rows.size() != 2 && rows.size() != 6) return std::nullopt;
    const auto size = static_cast<int>(rows.size());
    ColorFilterArray cfa{{{size, size}, {}}};
    for (const auto& row : rows) {
        if (row.size() != rows.size() || row.find_first_not_of("RGB") != std::string::npos) return std::nullopt;
        for (const char letter : row) cfa.values.push_back(static_cast<int>(std::string_view("RGB").find(letter)));
    }
    return cfa;
}

std::optional<CameraSensorInfo> read_sensor(const pugi::xml_node& node) {
    const auto black = read_list<int>(node.attribute("black").value());
    const auto white = read_list<int>(node.attribute("white").value());
    if ((black.size() != 1 && black.size() != 4) || white.size() != 1) return std::nullopt;
    CameraSensorInfo sensor;
    sensor.min_iso = node.attribute("min_iso").as_int(sensor.min_iso);
    sensor.max_iso = node.attribute("max_iso").as_int(sensor.max_iso);
    sensor.black_levels = {black.size() == 1 ? Point{1, 1} : Point{2, 2}, black};
    sensor.white_level = white[0];
    return sensor;
}

Result<Camera> read_camera(const pugi::xml_node& node) {
    Camera camera;
    camera.make = node.attribute("make").value();
    camera.model = node.attribute("model").value();
    camera.mode = node.attribute("mode").value();
    const auto wrong = [&](const char* part) { return damaged(fmt::format("the {} of '{}'", part, camera.model)); };

    const auto cfa = read_pattern(node.child_value("pattern"));
    if (!cfa) return wrong("pattern");
    camera.cfa = *cfa;
    const auto crop = [&](const char* name) { return node.child("crop").attribute(name).as_int(); };
    camera.crop = {{crop("x"), crop("y")}, {crop("width"), crop("height")}};
    for (const auto& levels : node.children("levels")) {
        const auto sensor = read_sensor(levels);
        if (!sensor) return wrong("levels");
        camera.sensors.push_back(*sensor);
    }
    camera.color_matrix = read_list<float>(node.child_value("matrix"));
    if (node.child("matrix") && camera.color_matrix.size() != 9) return wrong("matrix");
    return camera;
}

}  // namespace

const CameraSensorInfo* Camera::getSensorInfo(int iso) const {
    const auto found = std::ranges::find_if(
        sensors, [&](const auto& sensor) { return sensor.min_iso <= iso && iso <= sensor.max_iso; });
    return found == sensors.end() ? nullptr : &*found;
}

CameraMetaData::CameraMetaData(const std::filesystem::path& path) {
    const auto xml = vantrel::read_file(path, 16 << 20);
    auto parsed = xml ? parse(*xml) : xml.error();
    if (parsed) {
        *this = *std::move(parsed);
    } else {
        vantrel::log::general().warn("Going on without the cameras of {}. {}", path.string(), parsed.error());
    }
}

Result<CameraMetaData> CameraMetaData::parse(std::string_view xml) {
    pugi::xml_document document;
    if (const auto parsed = document.load_buffer(xml.data(), xml.size()); !parsed) return damaged(parsed.description());
    const auto root = document.child("cameras");
    if (!root) return damaged("There is no list of cameras.");
    CameraMetaData database;
    for (const auto& node : root.children("camera")) {
        auto camera = read_camera(node);
        if (!camera) return camera.error();
        database.cameras_.push_back(*std::move(camera));
    }
    return database;
}

const Camera* CameraMetaData::getCamera(std::string_view make, std::string_view model, std::string_view mode) const {
    const auto found = std::ranges::find_if(cameras_, [&](const Camera& camera) {
        return camera.make == make && camera.model == model && camera.mode == mode;
    });
    return found == cameras_.end() ? nullptr : &*found;
}

}  // namespace rawspeed
