/*
 * Draws command lists into a texture, reads the pixels back and compares some of them with exact
 * colours. The fixture owns a Context and its fonts, and render takes a list through the whole
 * path from frame buffer to Picture. Two tests check single pixels, while the last draws the test
 * card in both themes at two pixel ratios and can save the results.
 */
#include <cstdlib>
#include <fstream>
#include <vector>

#include "tests/src/gfx/RendererTest.h"
#include "tests/src/vg/test_card.h"

namespace vg {
namespace {

// Pixels are stored row by row from the top. A Color has alpha in its highest byte and red in its
// lowest, so opaque red is 0xFF0000FF. `at` checks no bounds: x must stay below width and y below
// height.
struct Picture {
    std::uint32_t width = 0, height = 0;
    std::vector<Color> pixels{};

    Color at(std::uint32_t x, std::uint32_t y) const { return pixels[y * width + x]; }

    void save(const std::filesystem::path& path) const {
        std::ofstream file(path, std::ios::binary);
        file << "P6 " << width << ' ' << height << " 255\n";
        // On a little-endian machine the first three bytes of a Color are red, green and blue, the
        // order that P6 wants. Alpha is left out.
        for (const Color pixel : pixels) file.write(reinterpret_cast<const char*>(&pixel), 3);
    }
};

class RenderingTest : public gfx::RendererTest {
protected:
    Context context{Context::Output::Renderer};
    // Loading needs the context, and members are initialised in the order of their declaration, so
    // this must stay below it.
    InterfaceFonts fonts = *load_interface_fonts(context, SDL_GetBasePath() + std::string("res/quillfaren/font"));

    // Width and height are in the list's units, and the picture is larger by the pixel ratio: 900
    // × 640 at a ratio of 2 gives 1800 × 1280 pixels.
    Picture render(const CommandList& list, float width, float height, float pixel_ratio) {
        Picture picture{static_cast<std::uint32_t>(width * pixel_ratio),
                        static_cast<std::uint32_t>(height * pixel_ratio)};
        picture.pixels.resize(std::size_t{picture.width} * picture.height);
        const gfx::Owned texture(
            gfx::create_texture({picture.width, picture.height}, gfx::TextureFormat::RGBA8, gfx::RenderTarget));
        const gfx::Owned frame_buffer(gfx::create_frame_buffer(std::array{texture.get()}));
        // The view starts out opaque black, which is why the tests expect 0xFF000000 wherever
        // nothing was drawn.
        gfx::set_view(0, {.frame_buffer = frame_buffer.get(),
                          .rect = {0, 0, static_cast<int>(picture.width), static_cast<int>(picture.height)},
                          .clear_rgba = 0x000000FF});
        context.begin(0, width, height, pixel_ratio);
        context.submit(list);
        context.end();
        gfx::read_texture(texture.get(), std::as_writable_bytes(std::span(picture.pixels)));
        return picture;
    }
};

TEST_F(RenderingTest, shapes_images_and_text_land_on_their_pixels) {
    // The upper left texel is red, the others are blue.
    std::vector<Color> texels(16, 0xFFFF0000);
    texels[0] = 0xFF0000FF;
    const ImageHandle image = context.create_image(
        4, 4, {reinterpret_cast<const std::uint8_t*>(texels.data()), texels.size() * sizeof(Color)});
    CommandList list;
    list.begin_path();
    list.rect(2, 3, 4, 4);
    // Four texels cover four pixels each way, so (2, 3) shows the red texel, (5, 6) is the last
    // pixel inside and (1, 3) lies just outside.
    list.fill(ImagePattern{image, {2, 3, 4, 4}});
    list.begin_path();
    list.rounded_rect(10, 3, 8, 8, 2);
    list.fill(0xFF00FF00);
    list.begin_path();
    list.move_to(20, 5.5f);
    list.line_to(30, 5.5f);
    // Centred on 5.5, the line fills row 5 exactly and leaves row 4 black. White with alpha 0x80
    // over black gives 0x80 in each colour channel.
    list.stroke(0x80FFFFFF);
    list.text({.font = fonts.text, .size = 40, .vertical = VerticalAlign::Top}, 2, 12, "H");
    const Picture picture = render(list, 40, 60, 1);
    EXPECT_EQ(picture.at(2, 3), 0xFF0000FFu);
    EXPECT_EQ(picture.at(5, 6), 0xFFFF0000u);
    EXPECT_EQ(picture.at(1, 3), 0xFF000000u);
    EXPECT_EQ(picture.at(14, 3), 0xFF00FF00u) << "an edge on whole pixels is sharp";
    EXPECT_EQ(picture.at(14, 2), 0xFF000000u);
    EXPECT_EQ(picture.at(25, 5), 0xFF808080u);
    EXPECT_EQ(picture.at(25, 4), 0xFF000000u);
    // The H stands on the baseline. In Fira Sans, that is 0.935 / 1.2 of the line's height below the line's top.
    const std::uint32_t baseline = 12 + 31;
    // With a line height of 40, the baseline is 0.935 / 1.2 * 40 = 31.2 below the top, taken as
    // 31. Row 42 is thus the last of the letter and row 43 is empty.
    EXPECT_EQ(picture.at(7, baseline - 1), 0xFFFFFFFFu);
    EXPECT_EQ(picture.at(7, baseline), 0xFF000000u);
}

TEST_F(RenderingTest, image_of_a_destroyed_texture_shows_nothing) {
    gfx::Owned texture(gfx::create_texture({4, 4}, gfx::TextureFormat::RGBA8));
    const ImageHandle image = context.create_image(texture.get());
    // Destroys the texture while the image handle that refers to it is still in use.
    texture = {};
    CommandList list;
    list.begin_path();
    list.rect(0, 0, 4, 4);
    list.fill(ImagePattern{image, {0, 0, 4, 4}});
    EXPECT_EQ(render(list, 4, 4, 1).at(2, 2), 0xFF000000u);
}

/// Every kind of drawing goes through the driver without complaint. Set VG_TEST_CARD to a folder to get the pictures.
TEST_F(RenderingTest, test_card) {
    const TestCardParts parts{fonts, create_test_image(context)};
    for (const bool dark : {false, true}) {
        for (const float pixel_ratio : {1.f, 2.f}) {
            CommandList list;
            draw_test_card(list, parts, dark);
            const Picture picture = render(list, test_card_width, test_card_height, pixel_ratio);
            // Without the variable nothing is written. With it, the four files are named like
            // dark_1.ppm and light_2.ppm.
            if (const char* folder = std::getenv("VG_TEST_CARD")) {
                picture.save(std::filesystem::path(folder) /
                             fmt::format("{}_{}.ppm", dark ? "dark" : "light", pixel_ratio));
            }
        }
    }
}

}  // namespace
}  // namespace vg
