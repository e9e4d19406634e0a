#include "vg/Context.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace vg {
namespace {

const std::filesystem::path hack = "/usr/share/fonts/truetype/hack/Hack-Regular.ttf";

struct ContextTest : testing::Test {
    Context context{Context::Output::Triangles};
    FontHandle font = *context.load_font("monospaced", std::array{hack});

    const DrawData& draw(const CommandList& list, float pixel_ratio = 1) {
        context.begin(0, 100, 100, pixel_ratio);
        context.submit(list);
        context.end();
        return context.draw_data();
    }
};

TEST_F(ContextTest, first_font_is_number_0) { EXPECT_EQ(font.index, 0); }

TEST_F(ContextTest, monospaced_text_is_as_wide_as_its_characters) {
    // Hack: 1233 of 2048 units a character; 1901 + 483 units a line.
    const float character = 20 * 1233.f / (1901 + 483);
    EXPECT_NEAR(context.measure_text(font, 20, "abcd"), 4 * character, 1e-3);
    EXPECT_NEAR(context.measure_text(font, 20, "ä"), character, 1e-3);
}

TEST_F(ContextTest, pixel_aligned_rectangle_has_its_area) {
    CommandList list;
    list.begin_path();
    list.rect(10, 20, 30, 5);
    list.fill(0xFF0000FF, {.anti_aliased = false});
    const auto& data = draw(list, 2);
    ASSERT_EQ(data.batches.size(), 1u);
    EXPECT_EQ(data.vertices.size(), 4u);
    EXPECT_EQ(data.vertices[2].x, 80);
    EXPECT_EQ(data.vertices[2].y, 50);
}

}  // namespace
}  // namespace vg
