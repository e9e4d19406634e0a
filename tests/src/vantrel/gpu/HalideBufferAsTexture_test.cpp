/*
 * Moves texels from a Halide host buffer into a rectangle of a GPU texture and reads the whole
 * texture back. Each test starts with a zeroed 16 by 8 texture, puts a buffer over part of it and
 * hands that buffer to flush together with a signal. The fixture's own thread then runs the GPU
 * jobs until the signal is ready, and the callback given to flush counts the uploads.
 */
#include "vantrel/gpu/HalideBufferAsTexture.h"

#include <algorithm>
#include <thread>
#include <vector>

#include "tests/src/gfx/RendererTest.h"
#include "vantrel/gpu/gpu_object.h"
#include "vantrel/jrs/JobSystem.h"

namespace vantrel::gpu {
namespace {

class HalideBufferAsTextureTest : public gfx::RendererTest {
protected:
    // The thread of the test becomes the GPU thread, because flush_now runs the GPU jobs on it.
    HalideBufferAsTextureTest() { jobs.set_gpu_thread(); }

    std::shared_ptr<Texture> make_texture(gfx::TextureFormat format) {
        auto texture = make_gpu_object<Texture>(jobs, "texture");
        texture->allocate_2d(16, 8, false, format);
        texture->upload_2d(std::vector<std::byte>(texture->memory_usage().device_bytes));
        return texture;
    }

    /// Calls `flush`, and returns its signal once that is ready or has failed.
    template <typename Texels>
    jrs::ResRef<jrs::Signal> flush_now(const Texels& texels, const FlushSettings& settings = {}) {
        auto done = jrs::make_resource<jrs::Signal>(jobs, "done");
        flush(
            texels, done, jobs, [this] { ++uploads; }, settings);
        while (!done.is_ready()) {
            // No GPU job may be ready yet while the worker is still busy, so an empty run yields
            // and looks again.
            if (jobs.run_gpu_jobs(1).count == 0) std::this_thread::yield();
        }
        return done;
    }

    jrs::JobSystem jobs{1};
    int uploads = 0;
};

TEST_F(HalideBufferAsTextureTest, brings_texels_to_their_rectangle) {
    const auto check = [&]<typename T, int N>(gfx::TextureFormat format, std::type_identity<HalideBuffer<T, N>>) {
        const auto texture = make_texture(format);
        const auto texels = std::make_shared<HalideBufferAsTexture<T, N>>(texture, 12, 5);
        // The rectangle reaches from its offset to the far corner: 16 - 12 = 4 wide and 8 - 5 = 3
        // high.
        ASSERT_EQ(texels->buffer.width(), 4);
        ASSERT_EQ(texels->buffer.height(), 3);
        texels->buffer.allocate_host();
        std::fill_n(texels->buffer.data(), texels->buffer.size_bytes() / sizeof(T), T{7});
        EXPECT_FALSE(flush_now(texels).has_error());
        std::vector<T> all(texture->memory_usage().device_bytes / sizeof(T));
        texture->download(std::as_writable_bytes(std::span(all)));
        // Elements of T for each texel: 4 for RGBA16, 1 for RGB10A2. With RGBA16, i = 368 is texel
        // 92, so x = 12 and y = 5, the first place where a 7 must be.
        const std::size_t texel = all.size() / (16 * 8);
        for (std::size_t i = 0; i < all.size(); ++i) {
            const std::size_t x = i / texel % 16, y = i / texel / 16;
            ASSERT_EQ(all[i], x >= 12 && y >= 5 ? 7 : 0) << x << ", " << y;
        }
    };
    check(gfx::TextureFormat::RGBA16, std::type_identity<HalideBuffer<std::uint16_t, 3>>());
    check(gfx::TextureFormat::RGB10A2, std::type_identity<HalideBuffer<std::uint32_t, 2>>());
    EXPECT_EQ(uploads, 2);
}

TEST_F(HalideBufferAsTextureTest, tells_why_nothing_was_uploaded) {
    const auto texture = make_texture(gfx::TextureFormat::RGBA16);
    const auto texels = std::make_shared<HalideBufferAsTexture<std::uint16_t, 3>>(texture, 0, 0);
    EXPECT_EQ(flush_now(texels).result().error().reason, "host data = nullptr");
    texels->buffer.allocate_host();
    // Host memory is there now, so only is_wanted can still stop the upload.
    EXPECT_TRUE(flush_now(texels, {.is_wanted = [] { return false; }}).has_error());
    EXPECT_EQ(uploads, 0);
}

}  // namespace
}  // namespace vantrel::gpu
