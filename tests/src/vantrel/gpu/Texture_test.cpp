/*
 * Checks when a texture gets new storage, how its mip levels lie in one upload, and that a frame
 * buffer follows it to new storage. The tests compare handles, serials and attachments before and
 * after a call, or read texels back.
 */
#include "vantrel/gpu/Texture.h"

#include <array>
#include <vector>

#include "tests/src/gfx/RendererTest.h"
#include "vantrel/gpu/FrameBuffer.h"

namespace vantrel::gpu {
namespace {

using gfx::TextureFormat;
using TextureTest = gfx::RendererTest;

TEST_F(TextureTest, keeps_its_storage_until_something_changes) {
    Texture texture;
    EXPECT_TRUE(texture.allocate_2d(8, 4, false, TextureFormat::RGBA8));
    const auto handle = texture.handle();
    const auto serial = texture.allocation_serial();
    // The result tells whether new storage was made, so the same request again gives false.
    EXPECT_FALSE(texture.allocate_2d(8, 4, false, TextureFormat::RGBA8));
    EXPECT_EQ(texture.handle(), handle);
    EXPECT_EQ(texture.allocation_serial(), serial);

    EXPECT_TRUE(texture.allocate_2d(8, 4, false, TextureFormat::RGBA8, gfx::RenderTarget));
    EXPECT_NE(texture.allocation_serial(), serial);
    // A 3D texture of depth 1 also counts as a change, though the other values stay. Three of the
    // four calls made storage.
    EXPECT_TRUE(texture.allocate_3d(8, 4, 1, false, TextureFormat::RGBA8, gfx::RenderTarget));
    EXPECT_EQ(texture.allocation_count(), 3u);
}

TEST_F(TextureTest, mip_levels_follow_each_other_in_an_upload) {
    const struct {
        const char* name;
        gfx::TextureSize size;
        std::uint32_t levels;
        std::size_t texels;
    } cases[] = {{"one texel", {1, 1}, 1, 1},
                 {"ends with the shorter side", {8, 2}, 2, 8 * 2 + 4 * 1},
                 {"square", {4, 4}, 3, 16 + 4 + 1}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Texture texture;
        texture.allocate_2d(static_cast<int>(c.size.width), static_cast<int>(c.size.height), true, TextureFormat::R8);
        EXPECT_EQ(texture.memory_usage().device_bytes, c.texels);
        const std::vector<std::byte> texels(c.texels, std::byte{7});
        texture.upload_2d(texels);
        // The last level of the 4 x 4 texture has index 2 and a single byte. The vector starts
        // with zeros, so a 7 can only come from the texture.
        std::vector<std::byte> smallest(gfx::size_bytes(gfx::mip_size(c.size, c.levels - 1), TextureFormat::R8));
        gfx::read_texture(texture.handle(), smallest, c.levels - 1);
        EXPECT_EQ(smallest.back(), std::byte{7});
    }
}

TEST_F(TextureTest, frame_buffer_notices_a_reallocated_texture) {
    Texture texture;
    texture.allocate_2d(4, 4, false, TextureFormat::RGBA16F, gfx::RenderTarget);
    FrameBuffer frame_buffer;
    frame_buffer.prepare(texture);
    ASSERT_TRUE(frame_buffer.handle());
    const auto first = frame_buffer.attachments();
    frame_buffer.prepare(texture);
    EXPECT_EQ(frame_buffer.attachments(), first);

    // The detour over 4 x 5 ends with the first size and format, so these can't tell the frame
    // buffer that the storage is new.
    texture.allocate_2d(4, 5, false, TextureFormat::RGBA16F, gfx::RenderTarget);
    texture.allocate_2d(4, 4, false, TextureFormat::RGBA16F, gfx::RenderTarget);
    frame_buffer.prepare(texture);
    EXPECT_NE(frame_buffer.attachments(), first);

    // What is drawn through the frame buffer lands in the new storage.
    gfx::set_view(0, {.frame_buffer = frame_buffer.handle(), .rect = {0, 0, 4, 4}, .clear_rgba = 0xFFFFFFFF});
    std::array<std::uint16_t, 4 * 4 * 4> halves{};
    texture.download(std::as_writable_bytes(std::span(halves)));
    // The value is 1.0 as a half float, and 63 is the alpha of the last of 16 texels.
    EXPECT_EQ(halves[63], 0x3C00);
}

}  // namespace
}  // namespace vantrel::gpu
