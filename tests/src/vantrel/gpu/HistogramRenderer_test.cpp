/*
 * Draws the histogram of a small picture, reads the drawing back and compares single pixels of it.
 * The levels in the picture are known, so each channel's bar is looked for in its own column, and
 * other columns serve as the background.
 */
#include "vantrel/gpu/HistogramRenderer.h"

#include <array>
#include <vector>

#include "tests/src/gfx/RendererTest.h"
#include "vantrel/gpu/Texture.h"

namespace vantrel::gpu {
namespace {

using HistogramRendererTest = gfx::RendererTest;
using Pixel = std::array<std::uint8_t, 4>;

TEST_F(HistogramRendererTest, draws_each_channel_where_its_levels_are) {
    // A little dark red, then a third each of middle green, bright blue, and a shaded border that doesn't count.
    constexpr int width = 40, height = 20;
    const std::array<Pixel, 4> colors = {{{64, 0, 0, 255}, {0, 128, 0, 255}, {0, 0, 192, 255}, {32, 32, 32, 128}}};
    std::vector<Pixel> pixels;
    // The first 9 of the 800 pixels are dark red; after them i % 3 picks one of the other three
    // colors.
    for (int i = 0; i < width * height; ++i) pixels.push_back(colors[static_cast<std::size_t>(i < 9 ? 0 : 1 + i % 3)]);
    Texture picture;
    picture.allocate_2d(width, height, false, gfx::TextureFormat::RGBA8);
    picture.upload_2d(std::as_bytes(std::span(pixels)));

    Texture drawing;
    drawing.allocate_2d(512, 256, false, gfx::TextureFormat::RGBA8, gfx::RenderTarget);
    const auto renderer = HistogramRenderer::create();
    ASSERT_TRUE(renderer) << renderer.error().to_log_string();
    std::vector<Pixel> drawn(512 * 256);
    // A second picture must not add to the first.
    for (int i = 0; i < 2; ++i) renderer->draw({0, 1, 2, 3}, picture, drawing);
    drawing.download(std::as_writable_bytes(std::span(drawn)));

    // Each level is 2 pixels wide, and the + 1 takes the second: level 64 is read at x = 129.
    const auto at = [&](int level, int y) { return drawn[static_cast<std::size_t>(y * 512 + 2 * level + 1)]; };
    // No channel of the picture has level 100.
    const Pixel nothing = at(100, 200);
    for (std::size_t channel = 0; channel < 3; ++channel) {
        const int level = 64 * static_cast<int>(channel + 1);
        Pixel bar = at(level, 200);
        EXPECT_GT(bar[channel], nothing[channel] + 100);
        // With its own channel set back, the pixel must equal the background, so no other channel
        // draws here.
        bar[channel] = nothing[channel];
        EXPECT_EQ(bar, nothing);
    }
    EXPECT_EQ(at(64, 20), nothing) << "bars stand on the lower edge";
    // Only the pixels with alpha 128 have level 32, and they must leave no trace even near the
    // lower edge.
    EXPECT_EQ(at(32, 250), nothing);
}

}  // namespace
}  // namespace vantrel::gpu
