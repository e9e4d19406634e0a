#pragma once

#include <array>
#include <cmath>
#include <cstring>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "tests/src/gfx/RendererTest.h"
#include "vantrel/Engine.h"
#include "vantrel/common/compute_api.h"
#include "vantrel/gpu/Texture.h"
#include "vantrel/gpu/gpu_object.h"
#include "vantrel/pipeline/FastPipeline.h"

namespace vantrel {

/// Runs the engine on the hidden window of RendererTest, and renders photos that the test paints.
class EngineTest : public gfx::RendererTest {
protected:
    static void SetUpTestSuite() {
        RendererTest::SetUpTestSuite();
        [[maybe_unused]] static const ComputeAPI selected = select_compute_api(ComputeAPI::None);
        engine = std::make_unique<Engine>(EngineMemoryPools());
        engine->set_pipeline(&pipeline);
        engine->jobs().start_halide_device_worker();
        const auto started = engine->init_gpu();
        ASSERT_TRUE(started) << started.error().to_log_string();
    }

    static void TearDownTestSuite() {
        engine->shutdown_job_system();
        engine.reset();
        RendererTest::TearDownTestSuite();
    }

    /// Camera colours, 0 … 1 from black to white.
    using Color = std::array<float, 3>;

    /// A photo that is loaded like a raw file. `paint` gives the colour of each pixel; `describe` changes the photo's
    /// colour description, which is that of a camera with the primaries of XYZ in the light of D65.
    static std::shared_ptr<EngineDataFrame> open_photo(int width, int height, std::function<Color(int x, int y)> paint,
                                                       const std::function<void(ds::ColorInfo&)>& describe = {}) {
        ds::DataSource source;
        {
            const std::lock_guard lock(paintings_mutex);
            source.path = std::to_string(paintings.size());
            paintings[source.path] = std::move(paint);
        }
        source.color_info.emplace().set_default(3);
        source.color_info->width = width;
        source.color_info->height = height;
        if (describe) describe(*source.color_info);
        source.step_count = 1;
        source.steps[0] = {"paint", false,
                           [](ds::DataSource&, ds::LoadingByProduct*) -> Result<std::unique_ptr<ds::LoadingByProduct>> {
                               return std::make_unique<ds::LoadingByProduct>();
                           }};
        source.take_image = paint_image;
        return engine->create_data_frame(std::move(source));
    }

    static std::shared_ptr<EngineFrame> open_view(std::shared_ptr<EngineDataFrame> photo, int level_floor = 0) {
        return engine->create_frame(std::move(photo), level_floor, "view");
    }

    /// Works off GPU jobs, as the main loop does, until the resource is ready.
    template <typename T>
    static void run_until_ready(const jrs::ResRef<T>& resource) {
        while (!resource.is_ready()) {
            if (engine->jobs().run_gpu_jobs(1e6F).count == 0) std::this_thread::yield();
        }
    }

    struct Picture {
        int width = 0;
        int height = 0;
        /// Red, green, blue and alpha, 0 … 1, row by row from the top.
        std::vector<std::array<float, 4>> pixels;

        const std::array<float, 4>& at(int x, int y) const { return pixels[static_cast<std::size_t>(y * width + x)]; }
    };

    /// Renders the view as it is now. `prepared` keeps the photo on the GPU for further renders.
    static Result<Picture> render(const std::shared_ptr<EngineFrame>& view,
                                  std::shared_ptr<pipeline::PipelinePrepareHandle> prepared = nullptr) {
        if (!prepared) prepared = engine->prepare(view, 0, nullptr);
        if (!view->data_frame->color_info.is_ready()) {
            // Loading the photo brings its colours.
            const auto lods = engine->lod_chain(view->data_frame, view->data_frame_lod_level, nullptr);
            run_until_ready(view->data_frame->color_info);
        }
        if (const auto colors = view->data_frame->color_info.result(); !colors) return colors.error();

        const auto texture = gpu::make_gpu_object<gpu::Texture>(engine->jobs(), "target");
        const auto done = jrs::make_resource<jrs::Signal>(engine->jobs(), "done");
        engine->render({.prepared = prepared,
                        .target = texture,
                        .color_info = *view->data_frame->color_info,
                        .done = done,
                        .restart = {},
                        .semaphore_token = {}});
        run_until_ready(done);
        if (const auto drawn = done.result(); !drawn) return drawn.error();
        return read(*texture);
    }

    static Picture read(const gpu::Texture& texture) {
        const auto pixel_count = static_cast<std::size_t>(texture.width()) * static_cast<std::size_t>(texture.height());
        const auto pixel_bytes = static_cast<std::size_t>(gpu::bytes_per_pixel(texture.format()));
        std::vector<std::byte> texels(pixel_count * pixel_bytes);
        texture.download(texels);
        Picture picture{texture.width(), texture.height(), std::vector<std::array<float, 4>>(pixel_count)};
        for (std::size_t i = 0; i < pixel_count; ++i) {
            for (std::size_t channel = 0; channel < 4; ++channel) {
                picture.pixels[i][channel] = channel_of(&texels[i * pixel_bytes], channel, texture.format());
            }
        }
        return picture;
    }

    static inline std::unique_ptr<Engine> engine;
    static inline pipeline::FastPipeline pipeline;

private:
    static Result<HalideBuffer<std::uint16_t, 3>> paint_image(ds::DataSource& source, ds::LoadingByProduct&) {
        std::unique_lock lock(paintings_mutex);
        const auto& paint = paintings.at(source.path);
        lock.unlock();
        HalideBuffer<std::uint16_t, 3> image({source.color_info->width, source.color_info->height, 3});
        image.allocate_host();
        for (int y = 0; y < image.height(); ++y) {
            for (int x = 0; x < image.width(); ++x) {
                const Color color = paint(x, y);
                for (int channel = 0; channel < 3; ++channel) {
                    const float value = std::clamp(color[static_cast<std::size_t>(channel)], 0.0F, 1.0F);
                    image(x, y, channel) = static_cast<std::uint16_t>(std::lround(65535 * value));
                }
            }
        }
        image.set_host_dirty();
        // Gives the image memory on the device, as a decoder would.
        if (const auto* device = selected_device_interface()) {
            EXPECT_EQ(image.device_malloc(device), 0);
        }
        return image;
    }

    static float channel_of(const std::byte* texel, std::size_t channel, gfx::TextureFormat format) {
        if (format == gfx::TextureFormat::RGBA8) return static_cast<float>(texel[channel]) / 255;
        if (format == gfx::TextureFormat::RGBA16) {
            std::uint16_t value = 0;
            std::memcpy(&value, texel + 2 * channel, sizeof(value));
            return static_cast<float>(value) / 65535;
        }
        std::uint32_t word = 0;
        std::memcpy(&word, texel, sizeof(word));
        return channel == 3 ? static_cast<float>(word >> 30) / 3
                            : static_cast<float>(word >> (10 * channel) & 1023) / 1023;
    }

    static inline std::mutex paintings_mutex;
    static inline std::map<std::filesystem::path, std::function<Color(int, int)>> paintings;
};

}  // namespace vantrel
