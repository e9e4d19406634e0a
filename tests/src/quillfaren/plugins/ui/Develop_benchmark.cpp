#include <benchmark/benchmark.h>

#include <chrono>

#include "kiv/widgets/Slider.h"
#include "quillfaren/photo/EditSequence.h"
#include "quillfaren/plugins/photo/PhotoPreloader.h"
#include "quillfaren/rendering/Handles.h"
#include "quillfaren/ui/components/AdjustmentsPanel.h"
#include "quillfaren/ui/components/PhotoCanvas.h"
#include "quillfaren/ui/workspaces/DevelopWorkspace.h"
#include "tests/src/quillfaren/PhotoFixture.h"

/// What a user waits for in the Develop workspace, with a raw file of 24 megapixels. Run it with tests/with_display.sh.
namespace quillfaren {
namespace {

using std::chrono::steady_clock;

class BenchmarkApplication : public PhotoFixture {
public:
    BenchmarkApplication() { SetUpTestSuite(); }
    ~BenchmarkApplication() override { TearDownTestSuite(); }
    void TestBody() override {}

    using PhotoFixture::application;
    using PhotoFixture::open_photo;
    using PhotoFixture::pictures;
    using PhotoFixture::run_until_ready;
    using PhotoFixture::show_frame;

    template <typename Condition>
    static void run_until(Condition condition) {
        while (!condition()) show_frame();
    }
};

double milliseconds_since(steady_clock::time_point begin) {
    return std::chrono::duration<double, std::milli>(steady_clock::now() - begin).count();
}

/// From the double-click on a photo in the Grid to its thumbnail on the canvas, and to the rendered picture.
void open_from_grid(benchmark::State& state) {
    BenchmarkApplication all;
    auto& window = all.application->main_window();
    auto& workspace = window.develop_workspace();
    const auto edit = all.open_photo("opened.dng", 6000, 4000)->first_edit();
    double first_ms = 0;
    for (auto _ : state) {
        state.PauseTiming();
        workspace.set_edit(nullptr);
        window.switch_to_grid();
        const auto thumbnail = all.application->render_edit(edit, edit->adjustments, photo::Intent::THUMBNAIL, false);
        all.run_until_ready(thumbnail.signal);
        all.show_frame();
        state.ResumeTiming();

        all.pictures->count = 0;
        const auto begin = steady_clock::now();
        workspace.set_edit(edit);
        window.switch_to_develop();
        all.show_frame();
        first_ms += milliseconds_since(begin);
        all.run_until([&] { return all.pictures->count > 0; });
        all.show_frame();
    }
    state.counters["first_picture_ms"] = benchmark::Counter(first_ms, benchmark::Counter::kAvgIterations);
}
BENCHMARK(open_from_grid)->Unit(benchmark::kMillisecond)->UseRealTime();

/// From a step of the exposure slider to the new picture in the window.
void move_slider(benchmark::State& state) {
    BenchmarkApplication all;
    auto& window = all.application->main_window();
    auto& workspace = window.develop_workspace();
    const auto edit = all.open_photo("dragged.dng", 6000, 4000)->first_edit();
    window.switch_to_develop();
    workspace.set_edit(edit);
    all.run_until([&] { return all.pictures->count > 0; });
    auto& slider = *workspace.adjustments_panel->exposure_slider;
    double event_ms = 0;
    for (auto _ : state) {
        all.pictures->count = 0;
        const auto begin = steady_clock::now();
        slider.value = 1 - slider.value;
        slider.on_change(false, slider.value);
        event_ms += milliseconds_since(begin);
        all.run_until([&] { return all.pictures->count > 0; });
    }
    state.counters["event_ms"] = benchmark::Counter(event_ms, benchmark::Counter::kAvgIterations);
}
BENCHMARK(move_slider)->Unit(benchmark::kMillisecond)->UseRealTime();

/// From Right to the sharp picture of the next photo, after a look of three seconds at the one before. The argument is
/// the number of photos that are preloaded.
void next_photo(benchmark::State& state) {
    BenchmarkApplication all;
    auto& application = *all.application;
    application.find_plugin<plugins::photo::PhotoPreloader>()->num_next.set(static_cast<int>(state.range()));
    const auto first = all.open_photo("0.dng", 6000, 4000)->path;
    for (int i = 1; i <= state.max_iterations; ++i) {
        std::filesystem::create_hard_link(first, first.parent_path() / (std::to_string(i) + ".dng"));
    }
    application.open_path(first);
    all.run_until([&] { return all.pictures->count > 0; });
    for (auto _ : state) {
        state.PauseTiming();
        const auto begin = steady_clock::now();
        all.run_until([&] { return milliseconds_since(begin) > 3000; });
        all.pictures->count = 0;
        state.ResumeTiming();
        application.event_bus().e_develop_next_photo();
        all.run_until([&] { return all.pictures->count > 0; });
    }
}
BENCHMARK(next_photo)->Arg(0)->Arg(2)->Iterations(5)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace quillfaren
