#include "quillfaren/desktop/reveal_in_file_manager.h"

#include <gtest/gtest.h>

namespace quillfaren {

TEST(FileUri, keeps_every_name_in_one_piece) {
    EXPECT_EQ(file_uri("/photos/IMG_1.NEF"), "file:///photos/IMG_1.NEF");
    EXPECT_EQ(file_uri("/50% off, #1?.nef"), "file:///50%25%20off%2C%20%231%3F.nef");
    EXPECT_EQ(file_uri("/\u00E9"), "file:///%C3%A9");
}

}  // namespace quillfaren
