#include "vantrel/gpu/EffectsRenderer.h"

#include <Eigen/LU>
#include <cmath>
#include <cstring>
#include <functional>
#include <vector>

#include "color/colorimetry.h"
#include "tests/src/gfx/RendererTest.h"
#include "vantrel/adjustments/AdjustmentsModel.h"
#include "vantrel/adjustments/RenderParameters.h"
#include "vantrel/gpu/AuxTextures.h"
#include "vantrel/gpu/FrameBuffer.h"
#include "vantrel/gpu/Texture.h"

namespace vantrel::gpu {
namespace {

using Color = std::array<float, 3>;

float srgb_encode(float linear) {
    return linear <= 0.0031308F ? 12.92F * linear : 1.055F * std::pow(linear, 1 / 2.4F) - 0.055F;
}

/// Develops small photos of a camera that has the primaries of sRGB, and whose red and blue are weaker than its green.
class EffectsRendererTest : public gfx::RendererTest {
protected:
    static constexpr Color camera_grey = {0.5F, 1, 0.625F};
    static constexpr int width = 64, height = 8;

    static void SetUpTestSuite() {
        RendererTest::SetUpTestSuite();
        effects = std::make_unique<EffectsRenderer>();
        const auto started = effects->init();
        ASSERT_TRUE(started) << started.error().to_log_string();
    }

    static void TearDownTestSuite() {
        effects.reset();
        RendererTest::TearDownTestSuite();
    }

    using Paint = std::function<Color(int x, int y)>;

    /// The photo's colours are linear sRGB, as the scene has them; (1, 1, 1) is where the camera's green clips.
    static std::vector<Color> develop(const Paint& paint, const AdjustmentsModel& edit = {}, float mix = 1) {
        std::vector<std::uint16_t> texels;
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x) {
                const Color color = paint(x, y);
                for (std::size_t c = 0; c < 3; ++c) {
                    const float camera = std::clamp(color[c] * camera_grey[c], 0.0F, 1.0F);
                    texels.push_back(static_cast<std::uint16_t>(std::lround(65535 * camera)));
                }
                texels.push_back(0);
            }
        }
        Texture source;
        source.allocate_2d(width, height, false, gfx::TextureFormat::RGBA16);
        source.upload_2d(std::as_bytes(std::span(texels)));

        pipeline::RenderParameters parameters;
        edit.fill_render_parameters(parameters);
        parameters.gpu_memory_format = 0;
        parameters.group_mix.set_all(mix);
        const Eigen::Matrix3d from_srgb = color::rgbToXYZMatrix(color::primariesSRGB(), color::whiteD65XYZ());
        const Eigen::Vector3d grey{camera_grey[0], camera_grey[1], camera_grey[2]};
        Eigen::Matrix3d from_camera = from_srgb * grey.cwiseInverse().asDiagonal();
        from_camera /= from_camera.row(1).sum();
        parameters.source_to_XYZ = from_camera.cast<float>();
        parameters.XYZ_to_screen = from_srgb.inverse().cast<float>();

        FrameOutput frame;
        frame.geometry.zoom = 1;
        resolve_output_size(frame, edit, width, height);
        frame.geometry.visible_box = {-1, -1, 1, 1};

        AuxTextures aux_textures;
        FrameBuffer frame_buffer;
        Texture target;
        target.allocate_2d(width, height, false, gfx::TextureFormat::RGBA16, gfx::RenderTarget);
        const auto rendered = effects->render({.views = {0, 1, 2, 3, 4, 5},
                                               .photo_width = width,
                                               .photo_height = height,
                                               .source_textures = {&source, &source, &source},
                                               .parameters = parameters,
                                               .geometry = frame.geometry,
                                               .aux_textures = aux_textures,
                                               .frame_buffer = frame_buffer,
                                               .target = target});
        EXPECT_TRUE(rendered) << rendered.error().to_log_string();

        std::vector<std::uint16_t> drawn(texels.size());
        target.download(std::as_writable_bytes(std::span(drawn)));
        std::vector<Color> colors;
        for (std::size_t i = 0; i < drawn.size(); i += 4) {
            colors.push_back({static_cast<float>(drawn[i]) / 65535, static_cast<float>(drawn[i + 1]) / 65535,
                              static_cast<float>(drawn[i + 2]) / 65535});
        }
        return colors;
    }

    static float ramp(int x) { return static_cast<float>(x) / (width - 1); }
    static Color grey_ramp(int x, int) { return {ramp(x), ramp(x), ramp(x)}; }

    static inline std::unique_ptr<EffectsRenderer> effects;
};

TEST_F(EffectsRendererTest, default_edit_shows_greys_as_they_were) {
    const auto developed = develop(grey_ramp);
    for (int x = 0; x < width; ++x) {
        SCOPED_TRACE(x);
        for (const float channel : developed[static_cast<std::size_t>(x)]) {
            EXPECT_NEAR(channel, srgb_encode(ramp(x)), 0.001F);
        }
    }
}

}  // namespace
}  // namespace vantrel::gpu
