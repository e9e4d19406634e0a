#include "quillfaren/plugins/commands/DebugOverlay.h"

#include <fmt/format.h>

#include <algorithm>

#include "gfx/renderer.h"
#include "quillfaren/Application.h"
#include "quillfaren/text/text.h"
#include "quillfaren/ui/MainWindow.h"
#include "vantrel/Engine.h"
#include "vantrel/gpu/FrameBuffer.h"
#include "vantrel/gpu/Texture.h"
#include "vantrel/jrs/ResourceTracker.h"

namespace quillfaren::plugins::commands {
namespace {

/// What "debug_views.glsl" makes of the bits.
std::string describe_shader_bits(std::uint64_t bits) {
    constexpr struct {
        std::uint64_t set;
        std::uint64_t clear;
        const char* text;
    } rows[] = {
        {0b000001, 0b0000, "highlight recovery disabled Bits[0]"},
        {0b001010, 0b0001, "highlight_recovery: show non-clipping highlights [0.3 - 0.99] only Bits[1,3]"},
        {0b000110, 0b1001, "highlight_recovery: show non-clipping colors only Bits[1,2]"},
        {0b000010, 0b1101, "highlight_recovery: show near-clipping color channels Bits[1]"},
        {0b010000, 0b0011, "highlight_recovery: experiment: push ref_color to white Bits[4]"},
        {0b000100, 0b0011, "highlight_recovery: show hsv_weight Bits[2]"},
        {0b001000, 0b0111, "highlight_recovery: show ref_color Bits[3]"},
        {0b100000, 0b1111, "highlight_recovery: enable blend to white Bits[5]"},
    };
    std::string text;
    for (const auto& row : rows) {
        if ((bits & (row.set | row.clear)) == row.set) text += fmt::format(" -> {}", row.text);
    }
    return text;
}

std::string describe_resources(const vantrel::ResourceTracker* tracker) {
    const gfx::Statistics& used = gfx::statistics();
    const gfx::Capabilities& limits = gfx::capabilities();
    const auto in_mib = [](std::int64_t bytes) { return static_cast<double>(bytes) / (1 << 20); };
    std::string text = fmt::format("\nResources\n\n{}\nbgfx stats:\n", tracker ? tracker->grouped_summary() : "");
    text += fmt::format("  textures    : {:4}/{:4}\n", used.textures, limits.max_textures);
    text += fmt::format("  framebuffers: {:4}/{:4} \n", used.frame_buffers, limits.max_frame_buffers);
    text += fmt::format("  shaders     : {:4}/{:4}\n", used.shaders, limits.max_shaders);
    text += fmt::format("  programs    : {:4}/{:4}\n", used.programs, limits.max_programs);
    text += fmt::format("  uniforms    : {:4}/{:4}\n", used.uniforms, limits.max_uniforms);
    if (used.gpu_memory_max_bytes > 0) {
        text += fmt::format("  memory      : {:6.2f} / {:6.2f}\n", in_mib(used.gpu_memory_used_bytes),
                            in_mib(used.gpu_memory_max_bytes));
    }
    text += fmt::format("  textures mem: {:6.2f} MB\n", in_mib(used.texture_memory_bytes));
    text += fmt::format("  rt       mem: {:6.2f} MB\n", in_mib(used.render_target_memory_bytes));
    return text + fmt::format("instance trackers:\n  gpu::Texture: {}\n  gpu::FrameBuffer: {}\n",
                              vantrel::gpu::Texture::live_count(), vantrel::gpu::FrameBuffer::live_count());
}

/// What the renderer doesn't measure stays at 0.
std::string describe_time(std::int64_t ticks) {
    if (ticks <= 0) return "   unknown";
    return fmt::format("{:8.1f}us",
                       static_cast<double>(ticks) / static_cast<double>(gfx::statistics().timer_frequency) * 1e6);
}

std::string describe_views(const vantrel::Engine& engine) {
    std::string text = "\nView stats:\n";
    for (const gfx::ViewStatistics& view : engine.view_statistics()) {
        text += fmt::format("{:3} {:<20} {} GPU   {} CPU\n", view.view, view.name,
                            describe_time(view.gpu_end - view.gpu_begin), describe_time(view.cpu_end - view.cpu_begin));
    }
    return text + fmt::format("Wait submit: {}\nWait render: {}\n", describe_time(gfx::statistics().wait_submit),
                              describe_time(gfx::statistics().wait_render));
}

}  // namespace

std::string DebugOverlay::text(Application& application) const {
    const std::uint64_t shader_bits = vantrel::get_debug_bits();
    if (shader_bits == 0 && debug_bits == 0 && !render_resources && !render_jobs) return {};
    std::string all = fmt::format("debug bits: {:032b}\nshader debug bits: {:032b}\n", debug_bits, shader_bits);
    if (shader_bits != 0) all += fmt::format("\n{}\n", describe_shader_bits(shader_bits));
    if (render_resources) all += describe_resources(application.resource_tracker());
    return all + describe_views(application.engine());
}

void DebugOverlay::draw(Application& application) const {
    const std::string all = text(application);
    if (all.empty()) return;
    constexpr float font_size = 12;
    constexpr float line_height = 11;
    const auto lines = split(all, '\n', 128, EmptyPieces::keep);
    kiv::DrawContext& context = application.main_window().draw_context();
    const float width =
        context.measure_text(context.font_monospace, font_size, std::ranges::max(lines, {}, &std::string_view::size));

    context.select_layer(kiv::DrawContext::layer_count - 1);
    vg::CommandList& list = context.overlays();
    list.begin_path();
    list.rounded_rect(30, 52, width + 20, line_height * static_cast<float>(lines.size()) + 18, 10);
    list.fill(0xB4000000);
    float y = 60;
    for (const std::string_view line : lines) {
        list.text({.font = context.font_monospace, .size = font_size, .vertical = vg::VerticalAlign::Top}, 40, y, line);
        y += line_height;
    }
}

}  // namespace quillfaren::plugins::commands
