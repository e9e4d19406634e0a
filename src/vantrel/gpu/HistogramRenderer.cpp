#include "vantrel/gpu/HistogramRenderer.h"

#include <array>
#include <span>

#include "vantrel/gpu/FrameBuffer.h"
#include "vantrel/gpu/Texture.h"
#include "vantrel/gpu/detail/quad.h"
#include "vantrel/gpu/detail/shader_files.h"

namespace vantrel::gpu {

Result<HistogramRenderer> HistogramRenderer::create() {
    HistogramRenderer renderer;
    const struct {
        Program& program;
        const char* file_name;
    } compute_programs[] = {{renderer.clear_, "clear_histogram.bin"},
                            {renderer.compute_, "compute_histogram.bin"},
                            {renderer.reduce_, "reduce_histogram.bin"}};
    for (const auto& row : compute_programs) {
        auto program = load_compute_program(row.file_name);
        if (!program) return program.error();
        row.program = std::move(*program);
    }
    auto render = load_program("render_histogram_vs.bin", "render_histogram_fs.bin");
    if (!render) return render.error();
    renderer.render_ = std::move(*render);

    constexpr std::size_t element_count = 516, element_bytes = 16;
    renderer.histogram_ = gfx::Owned(gfx::create_storage_buffer(element_count * element_bytes));
    renderer.vertices_ = create_quad_vertices();
    renderer.indices_ = create_quad_indices();
    renderer.params_ = gfx::Owned(gfx::create_uniform("params", gfx::UniformType::Vec4));
    renderer.s_picture_ = gfx::Owned(gfx::create_uniform("s_picture", gfx::UniformType::Sampler));
    return renderer;
}

void HistogramRenderer::draw(const Views& views, const Texture& picture, const Texture& drawing) const {
    const gfx::BufferBinding histogram{.stage = 1, .buffer = histogram_.get()};
    const auto buffers = std::span(&histogram, 1);
    const gfx::TextureBinding picture_binding{.stage = 0, .sampler = s_picture_.get(), .texture = picture.handle()};
    constexpr int tile = 16;
    const auto tiles = [](std::int32_t extent) { return static_cast<std::uint32_t>((extent + tile - 1) / tile); };

    gfx::dispatch(views.clear, {.program = clear_.get(), .buffers = buffers});
    gfx::dispatch(views.compute, {.program = compute_.get(),
                                  .groups_x = tiles(picture.width()),
                                  .groups_y = tiles(picture.height()),
                                  .buffers = buffers,
                                  .textures = std::span(&picture_binding, 1)});
    gfx::dispatch(views.reduce, {.program = reduce_.get(), .buffers = buffers});

    FrameBuffer frame_buffer;
    frame_buffer.prepare(drawing);
    if (!frame_buffer.handle()) return;
    gfx::set_view(views.render,
                  {.frame_buffer = frame_buffer.handle(), .rect = {0, 0, drawing.width(), drawing.height()}});
    const float pixel_count = static_cast<float>(picture.width()) * static_cast<float>(picture.height());
    gfx::set_uniform(params_.get(), std::array{pixel_count, static_cast<float>(drawing.height()), 0.0F, 0.0F});
    gfx::draw(views.render,
              {.program = render_.get(), .vertices = vertices_.get(), .indices = indices_.get(), .buffers = buffers});
}

}  // namespace vantrel::gpu
