#pragma once

#include <Eigen/Core>
#include <filesystem>
#include <memory>
#include <span>

#include "vantrel/common/Result.h"
#include "vexif/ExifData.h"

namespace rawspeed {
class CameraMetaData;
}
namespace vantrel {
class MappedFile;
}

namespace quillfaren {

using ExifData = vexif::ExifData;

/// Reads a photo's EXIF record and lets LibRaw complete what the file doesn't tell in standard tags. Any thread;
/// several photos at once. Fails only when neither can read the file. The camera database is not consulted and may be
/// null.
vantrel::Result<std::unique_ptr<ExifData>> load_exif_data(const std::filesystem::path& path,
                                                          const rawspeed::CameraMetaData* camera_metadata);
/// The same for a file that is open; `path` serves log lines.
vantrel::Result<std::unique_ptr<ExifData>> load_exif_data(const vantrel::MappedFile& file, const char* path);

/// The two halves of `load_exif_data`, for the bytes of a whole file. The first replaces the record, the second sets
/// only fields that are unset; `path` serves its log lines.
vantrel::Result<void> load_exif_data__vexif(std::span<const std::byte> file, ExifData& exif);
vantrel::Result<void> load_exif_data__libraw(std::span<const std::byte> file, ExifData& exif, const char* path);

/// When the photo was taken, as far as the record tells; all zero when it doesn't.
vexif::DateTime get_capture_date_time(const ExifData& exif);

/// XYZ to camera, one row for each camera channel. The record must have the matrix. No caller in the program.
Eigen::MatrixX3f get_color_matrix_1(const ExifData& exif);
Eigen::MatrixX3f get_color_matrix_2(const ExifData& exif);

}  // namespace quillfaren
