#include "quillfaren/ui/components/ShotInfo.h"

#include <gtest/gtest.h>

namespace quillfaren::ui::components {
namespace {

TEST(ShotInfo, tells_the_shutter_speed_as_photographers_do) {
    const struct {
        vexif::Rational seconds;
        const char* text;
    } cases[] = {
        {{0, 0}, "N/A"},     {{0, 250}, "0/1 s"},    {{10, 2500}, "1/250 s"},
        {{30, 1}, "30/1 s"}, {{37, 2219}, "1/60 s"}, {{1297, 1000}, "1.3 s"},
    };
    for (const auto& c : cases) {
        ExifData exif;
        exif.exposure_time.value = c.seconds;
        EXPECT_EQ(describe_shot(exif).numbers[1], c.text);
    }
}

}  // namespace
}  // namespace quillfaren::ui::components
