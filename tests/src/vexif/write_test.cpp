#include "vexif/write.h"

#include <gtest/gtest.h>

#include "vexif/read.h"

namespace vexif {
namespace {

ExifData make_record() {
    ExifData exif;
    exif.set_text(exif.make, "NIKON CORPORATION");
    exif.set_text(exif.model, "NIKON D750");
    exif.set_text(exif.artist, "Zoë Ångström");
    exif.set_text(exif.lens_make, "Nikon");
    exif.set_text(exif.lens_model, "24.0-70.0 mm f/2.8");
    exif.set_text(exif.lens_serial_number, "123");
    exif.set_text(exif.processing_software, "Quillfaren");
    exif.set_text(exif.raw_developing_software, "Quillfaren");
    exif.set_text(exif.metadata_editing_software, "VantEXIF");
    exif.date_time.set({2024, 6, 2, 8, 0, 0});
    exif.date_time_original.set({2024, 6, 1, 12, 34, 56, 70});
    exif.date_time_digitized.set({2024, 6, 1, 12, 34, 57});
    exif.exposure_time.set({1, 250});
    exif.f_number.set({28, 10});
    exif.focal_length.set({50, 1});
    exif.iso_speed.set(200);
    exif.lens_specification.set({{{24, 1}, {70, 1}, {28, 10}, {28, 10}}});
    exif.image_count = 1;
    exif.images[0].kind = ImageKind::full_resolution;
    exif.images[0].compression.set(6);
    exif.images[0].orientation.set(1);
    return exif;
}

/// A JPEG file's start, the segment and a frame header.
std::vector<std::byte> make_jpeg(const std::vector<std::byte>& segment) {
    const unsigned char frame[] = {0xFF, 0xC0, 0, 11, 8, 0, 20, 0, 30, 1, 1, 0x11, 0, 0xFF, 0xD9};
    std::vector<std::byte> jpeg{std::byte{0xFF}, std::byte{0xD8}};
    jpeg.insert(jpeg.end(), segment.begin(), segment.end());
    for (const unsigned char byte : frame) jpeg.push_back(std::byte{byte});
    return jpeg;
}

TEST(WriteExifApp1, writes_what_the_reader_reads) {
    const ExifData written = make_record();
    const auto jpeg = make_jpeg(write_exif_app1(written));
    const auto read = parse_exif_buffer(jpeg.data(), jpeg.size());
    ASSERT_TRUE(read);
    for (const auto text : {&ExifData::make, &ExifData::model, &ExifData::artist, &ExifData::lens_make,
                            &ExifData::lens_model, &ExifData::lens_serial_number, &ExifData::processing_software,
                            &ExifData::raw_developing_software, &ExifData::metadata_editing_software}) {
        EXPECT_EQ(read->text((*read).*text), written.text(written.*text));
    }
    EXPECT_EQ(read->date_time, written.date_time);
    EXPECT_EQ(read->date_time_original, written.date_time_original);
    EXPECT_EQ(read->date_time_digitized, written.date_time_digitized);
    EXPECT_EQ(read->exposure_time, written.exposure_time);
    EXPECT_EQ(read->f_number, written.f_number);
    EXPECT_EQ(read->focal_length, written.focal_length);
    EXPECT_EQ(read->iso_speed, written.iso_speed);
    EXPECT_EQ(read->lens_specification, written.lens_specification);
    ASSERT_EQ(read->image_count, 1u);
    EXPECT_EQ(read->images[0].orientation.value, 1);
    EXPECT_EQ(read->images[0].width.value, 30);
    EXPECT_EQ(read->images[0].height.value, 20);
}

}  // namespace
}  // namespace vexif
