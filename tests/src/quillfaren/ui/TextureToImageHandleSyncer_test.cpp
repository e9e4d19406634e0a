#include "quillfaren/ui/TextureToImageHandleSyncer.h"

#include "tests/src/gfx/RendererTest.h"

namespace quillfaren {
namespace {

using State = kiv::ImageSpec::State;
using gfx::TextureFormat;

struct TextureToImageHandleSyncerTest : gfx::RendererTest {
    vg::Context drawing{vg::Context::Output::Triangles};
    TextureToImageHandleSyncer syncer{drawing};
    std::shared_ptr<vantrel::gpu::Texture> texture = std::make_shared<vantrel::gpu::Texture>();
};

TEST_F(TextureToImageHandleSyncerTest, image_follows_the_textures_storage) {
    EXPECT_EQ(syncer.image_spec(), kiv::ImageSpec{});
    texture->allocate_2d(30, 20, false, TextureFormat::RGBA8);
    syncer.set_texture(texture);
    const auto first = syncer.image_spec();
    EXPECT_EQ(first.state, State::Ready);
    EXPECT_TRUE(first.handle);
    EXPECT_EQ(first.width, 30u);

    syncer.set_texture(texture);
    EXPECT_EQ(syncer.image_spec(), first);

    // The texture gets new storage, which the old image doesn't show.
    texture->allocate_2d(40, 20, false, TextureFormat::RGBA8);
    EXPECT_EQ(syncer.image_spec().width, 40u);
    EXPECT_TRUE(syncer.image());
}

TEST_F(TextureToImageHandleSyncerTest, error_takes_the_images_place) {
    texture->allocate_2d(30, 20, false, TextureFormat::RGBA8);
    syncer.set_texture(texture);
    syncer.image_spec();
    syncer.set_error({.message = "No picture"});
    EXPECT_EQ(syncer.image_spec(), (kiv::ImageSpec{.state = State::Missing, .message = "No picture."}));
    EXPECT_EQ(texture.use_count(), 1);
    syncer.set_error({.message = "No picture", .reason = "the file is short"});
    EXPECT_EQ(syncer.image_spec().message, "No picture. The file is short.");
    syncer.set_error({.message = "The photo is damaged.", .reason = "It ends too early."});
    EXPECT_EQ(syncer.image_spec().message, "The photo is damaged. It ends too early.");
    syncer.set_texture(texture);
    EXPECT_EQ(syncer.image_spec().message, "");
}

}  // namespace
}  // namespace quillfaren
