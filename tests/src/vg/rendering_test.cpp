#include <cstdlib>
#include <fstream>
#include <vector>

#include "tests/src/gfx/RendererTest.h"
#include "tests/src/vg/test_card.h"

namespace vg {
namespace {

struct Picture {
    std::uint32_t width = 0, height = 0;
    std::vector<Color> pixels{};

    Color at(std::uint32_t x, std::uint32_t y) const { return pixels[y * width + x]; }

    void save(const std::filesystem::path& path) const {
        std::ofstream file(path, std::ios::binary);
        file << "P6 " << width << ' ' << height << " 255\n";
        for (const Color pixel : pixels) file.write(reinterpret_cast<const char*>(&pixel), 3);
    }
};

class RenderingTest : public gfx::RendererTest {
protected:
    Context context{Context::Output::Renderer};
    InterfaceFonts fonts = *load_interface_fonts(context, SDL_GetBasePath() + std::string("res/quillfaren/font"));

    Picture render(const CommandList& list, float width, float height, float pixel_ratio) {
        Picture picture{static_cast<std::uint32_t>(width * pixel_ratio),
                        static_cast<std::uint32_t>(height * pixel_ratio)};
        picture.pixels.resize(std::size_t{picture.width} * picture.height);
        const gfx::Owned texture(
            gfx::create_texture({picture.width, picture.height}, gfx::TextureFormat::RGBA8, gfx::RenderTarget));
        const gfx::Owned frame_buffer(gfx::create_frame_buffer(std::array{texture.get()}));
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

/// Set VG_TEST_CARD to a folder to look at the pictures.
TEST_F(RenderingTest, test_card) {
    const TestCardParts parts{fonts, create_test_image(context)};
    for (const bool dark : {false, true}) {
        for (const float pixel_ratio : {1.f, 2.f}) {
            CommandList list;
            draw_test_card(list, parts, dark);
            const Picture picture = render(list, test_card_width, test_card_height, pixel_ratio);
            if (const char* folder = std::getenv("VG_TEST_CARD")) {
                picture.save(std::filesystem::path(folder) /
                             fmt::format("{}_{}.ppm", dark ? "dark" : "light", pixel_ratio));
            }
        }
    }
}

}  // namespace
}  // namespace vg
