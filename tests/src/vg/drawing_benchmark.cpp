/*
 * Measures how long it takes to record a frame into command lists, pass them through a Context
 * and, in one of the two benchmarks, draw the result in a window. Both benchmarks share draw,
 * which loads fonts and images before the timed loop, then repeats the same steps: record, begin,
 * submit the four lists in order, end. After the loop it reports the triangles and batches left
 * from the last frame.
 */
#include <SDL3/SDL.h>
#include <benchmark/benchmark.h>

#include <array>
#include <string>
#include <vector>

#include "gfx/renderer.h"
#include "vg/Context.h"
#include "vg/interface_fonts.h"

/// A frame as the program draws it: 200 thumbnails with names and ratings beside a panel of 50 sliders.
namespace vg {
namespace {

constexpr float width = 1920, height = 1200;

// The four lists act as layers, submitted from 0 to 3: backgrounds and slider gradients, images,
// stars and outlines, text. A tile or slider spreads its parts over them, so drawing of one kind
// lies together and text comes last. `images` must hold 200 entries before record runs, as tile
// looks them up without a check.
struct Frame {
    std::array<CommandList, 4> lists{};
    InterfaceFonts fonts{};
    std::vector<ImageHandle> images{};
    int number = 0;

    void text(float size, float x, float y, const std::string& value) {
        // The blurred, half transparent black copy goes first, so that the sharp text lies on its
        // shadow. One call therefore records two texts.
        for (const float blur : {4.f, 0.f}) {
            lists[3].text({.font = fonts.text,
                           .size = size,
                           .color = blur > 0 ? 0x80000000 : 0xFFE5E5E5,
                           .vertical = VerticalAlign::Middle,
                           .blur = blur},
                          x, y, value);
        }
    }

    void tile(int index) {
        // Twenty tiles make a row: index 45 lands in column 5 of row 2, at x = 390, y = 220. The
        // last column ends at 19 * 78 + 72 = 1554, left of the sliders at 1600.
        const float x = static_cast<float>(index % 20) * 78, y = static_cast<float>(index / 20) * 110;
        lists[0].begin_path();
        lists[0].rounded_rect(x, y, 72, 104, 3);
        lists[0].fill(0xFF303030);
        lists[1].begin_path();
        lists[1].rect(x + 4, y + 4, 64, 64);
        lists[1].fill(ImagePattern{images[static_cast<std::size_t>(index)], {x + 4, y + 4, 64, 64}});
        for (int star = 0; star < 5; ++star) {
            lists[2].begin_path();
            const float left = x + 6 + static_cast<float>(star) * 12, top = y + 74;
            const Point corners[] = {{5, 0},    {6, 3.5f}, {10, 3.5f}, {7, 6},    {8, 10},
                                     {5, 7.5f}, {2, 10},   {3, 6},     {0, 3.5f}, {4, 3.5f}};
            lists[2].move_to(left + corners[0].x, top + corners[0].y);
            for (const Point corner : corners) lists[2].line_to(left + corner.x, top + corner.y);
            lists[2].close_path();
            // The outline turns inwards between the star's points, so it is not convex.
            lists[2].fill(0xFFE5E5E5, {.shape = Shape::Concave});
        }
        text(13, x + 6, y + 94, "DSC_" + std::to_string(1000 + index) + ".NEF");
    }

    void slider(int index) {
        const float x = 1600, y = 8 + static_cast<float>(index) * 23;
        std::array<Point, 60> positions{};
        std::array<Color, 60> colors{};
        std::vector<std::uint16_t> indices;
        for (std::uint16_t i = 0; i < 60; ++i) {
            // Even points run along the top edge and odd ones along the bottom, 10 apart. The last
            // pair is at 29 * 10 = 290, the width of the outline stroked below.
            positions[i] = {x + static_cast<float>(i / 2) * 10, y + static_cast<float>(i % 2) * 20};
            // At most, i is 59, which gives 0xEC763B, so the product never carries into the alpha
            // byte.
            colors[i] = 0xFF000000 | i * 0x040201u;
            // From the third point on, each point forms a triangle with the two before it: 58
            // triangles from 60 points.
            if (i >= 2)
                indices.insert(indices.end(),
                               {static_cast<std::uint16_t>(i - 2), static_cast<std::uint16_t>(i - 1), i});
        }
        lists[0].triangles(positions, colors, indices);
        lists[2].begin_path();
        lists[2].rounded_rect(x, y, 290, 20, 3);
        lists[2].stroke(0xFF505050);
        lists[2].begin_path();
        lists[2].move_to(x + 100, y + 2);
        lists[2].line_to(x + 100, y + 18);
        lists[2].stroke(0xFFE5E5E5);
        text(16, x + 8, y + 10, "Highlight recovery");
        // The value changes in every frame.
        text(16, x + 200, y + 10, std::to_string(number + index) + " EV");
    }

    void record() {
        ++number;
        for (auto& list : lists) list.reset();
        for (int i = 0; i < 200; ++i) tile(i);
        for (int i = 0; i < 50; ++i) slider(i);
    }
};

void draw(benchmark::State& state, Context& context, bool present) {
    Frame frame;
    frame.fonts = *load_interface_fonts(context, SDL_GetBasePath() + std::string("res/quillfaren/font"));
    for (int i = 0; i < 200; ++i) {
        frame.images.push_back(context.create_image(64, 64, std::vector<std::uint8_t>(64 * 64 * 4, 128)));
    }
    for (auto _ : state) {
        frame.record();
        if (present) gfx::set_view(0, {.rect = {0, 0, 1920, 1200}, .clear_rgba = 0x202020FF});
        context.begin(0, width, height, 1);
        for (const auto& list : frame.lists) context.submit(list);
        context.end();
        if (present) gfx::frame();
    }
    // The counters describe one frame, not the sum over the iterations. Three indices make a
    // triangle.
    state.counters["triangles"] = static_cast<double>(context.draw_data().indices.size()) / 3;
    state.counters["batches"] = static_cast<double>(context.draw_data().batches.size());
}

/// Recording the lists and turning them into triangles.
void to_triangles(benchmark::State& state) {
    Context context(Context::Output::Triangles);
    draw(state, context, false);
}
BENCHMARK(to_triangles)->Unit(benchmark::kMicrosecond);

/// The same, with the triangles drawn in a window. Needs a screen. Where OpenGL runs on the processor, its drawing
/// takes most of the time.
void to_screen(benchmark::State& state) {
    SDL_Init(SDL_INIT_VIDEO);
    SDL_Window* window = SDL_CreateWindow("benchmark", 1920, 1200, gfx::prepare_window());
    if (!window || !gfx::init({.window = window, .check_calls = false})) return state.SkipWithError("no screen");
    {
        // With `without_drawing` at 1, the renderer skips all draw calls, and only the rest is timed.
        gfx::set_drawing_enabled(state.range(0) == 0);
        // The context lives in an inner block so that it is destroyed before gfx::shutdown.
        Context context(Context::Output::Renderer);
        draw(state, context, true);
    }
    gfx::shutdown();
    SDL_DestroyWindow(window);
}
// Runs without drawing first, then with it. The difference between the two times is what the draw
// calls cost.
BENCHMARK(to_screen)->ArgName("without_drawing")->Arg(1)->Arg(0)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace vg
