#include <benchmark/benchmark.h>

#include <algorithm>
#include <vector>

#include "kiv/widgets/Slider.h"
#include "quillfaren/EventBus.h"
#include "quillfaren/Plugin.h"
#include "quillfaren/plugins/photo/PhotoPreloader.h"
#include "quillfaren/ui/components/AdjustmentsPanel.h"
#include "quillfaren/ui/workspaces/DevelopWorkspace.h"
#include "quillfaren/ui/workspaces/GridWorkspace.h"
#include "tests/src/quillfaren/BenchmarkApplication.h"

/// What a user waits for in the Develop workspace, with raw files of 24 megapixels. Run it with tests/with_display.sh.
namespace quillfaren {
namespace {

using ui::components::AdjustmentsPanel;

/// The program with the first of some photos in Develop, and nothing left to do.
class Developing final : public BenchmarkApplication {
public:
    explicit Developing(int photo_count)
        : BenchmarkApplication(folder_of_raw_files(photo_count) / "DSC_00000.dng"), pictures_(*application) {
        run_until([&] { return pictures_.count > 0; });
        rest();
    }
    ~Developing() { application.reset(); }

    void rest() { run_for(1500); }

    /// The seconds from the action to the frame with the next picture.
    template <typename Action>
    double time_picture(Action act) {
        const auto begin = now_ns();
        pictures_.count = 0;
        act();
        return seconds(show([&] { return pictures_.count > 0; }) - begin);
    }

    double time_step(kiv::Slider& slider, float value) {
        return time_picture([&] {
            slider.value = value;
            slider.on_change(false, value);
        });
    }

    AdjustmentsPanel& panel() { return *application->main_window().develop_workspace().adjustments_panel; }

private:
    struct PictureCounter final : Plugin {
        explicit PictureCounter(Application& owner) : Plugin(owner, "PictureCounter") {
            owner.event_bus().subscribe(*this, develop_events);
        }
        void e_develop_image_updated() override { ++count; }

        int count = 0;
    } pictures_;
};

/// Opens a photo in the middle of another folder by its path, and waits for its picture. The folders have 40 photos and
/// 10,000 by turns, and `ratio` compares their times.
void open_by_name(benchmark::State& state) {
    Developing all(1);
    const auto open = [&](int photo_count) {
        const auto folder = folder_of_raw_files(photo_count, Sidecars::typical);
        all.rest();
        return 1000 * all.time_picture(
                          [&] { all.application->open_path(folder / fmt::format("DSC_{:05}.dng", photo_count / 2)); });
    };
    std::vector<double> of_40_ms, of_10000_ms;
    for (auto _ : state) {
        of_40_ms.push_back(open(40));
        of_10000_ms.push_back(open(10000));
        state.SetIterationTime(of_10000_ms.back() / 1000);
    }
    std::ranges::sort(of_40_ms);
    std::ranges::sort(of_10000_ms);
    const auto middle = of_40_ms.size() / 2;
    state.counters["of_40_ms"] = of_40_ms[middle];
    state.counters["of_10000_ms"] = of_10000_ms[middle];
    state.counters["ratio"] = of_10000_ms[middle] / of_40_ms[middle];
}
BENCHMARK(open_by_name)->Iterations(5)->Unit(benchmark::kMillisecond)->UseManualTime();

/// From the double-click on a photo in the Grid to its rendered picture.
void open_from_grid(benchmark::State& state) {
    Developing all(1);
    auto& window = all.application->main_window();
    for (auto _ : state) {
        window.switch_to_grid();
        window.develop_workspace().set_edit(nullptr);
        all.run_for(300);
        state.SetIterationTime(all.time_picture([&] { window.grid_workspace().open_focussed_in_develop(); }));
    }
}
BENCHMARK(open_from_grid)->Iterations(10)->Unit(benchmark::kMillisecond)->UseManualTime();

/// From a step of the exposure slider to the new picture in the window, in the middle of a drag.
void move_slider(benchmark::State& state) {
    Developing all(1);
    auto& slider = *all.panel().exposure_slider;
    all.time_step(slider, 0);
    for (auto _ : state) state.SetIterationTime(all.time_step(slider, 1 - slider.value));
}
BENCHMARK(move_slider)->Iterations(100)->Unit(benchmark::kMillisecond)->UseManualTime();

/// The first step of sliders that each bring another effect into the picture, three seconds apart. With
/// MESA_SHADER_CACHE_DIR set to an empty folder it shows what they cost while the driver has no compiled shaders yet.
void first_steps(benchmark::State& state) {
    Developing all(1);
    const AdjustmentsPanel& panel = all.panel();
    const struct {
        const char* name;
        kiv::Slider& slider;
        float value;
    } steps[] = {{"contrast_ms", *panel.contrast_slider, 1},
                 {"saturation_ms", *panel.saturation_slider, 0.2F},
                 {"texture_ms", *panel.texture_boost_slider, 0.5F},
                 {"sharpen_ms", *panel.sharpen_strength_slider, 0.5F},
                 {"color_denoise_ms", *panel.color_denoise_strength_slider, 0.5F}};
    for (auto _ : state) {
        double slowest = 0;
        for (const auto& [name, slider, value] : steps) {
            all.run_for(3000);
            const double time = all.time_step(slider, value);
            state.counters[name] = 1000 * time;
            slowest = std::max(slowest, time);
        }
        state.SetIterationTime(slowest);
    }
}
BENCHMARK(first_steps)->Iterations(1)->Unit(benchmark::kMillisecond)->UseManualTime();

/// From the step to the next photo until its sharp picture, after a look at the photo before. The argument is the
/// number of photos that are preloaded.
void next_photo(benchmark::State& state) {
    Developing all(8);
    auto& application = *all.application;
    application.find_plugin<plugins::photo::PhotoPreloader>()->num_next.set(static_cast<int>(state.range()));
    const auto next = [&] { return all.time_picture([&] { application.event_bus().e_develop_next_photo(); }); };
    // These were loaded before the setting changed.
    for (int i = 0; i < 2; ++i) next();
    for (auto _ : state) {
        all.rest();
        state.SetIterationTime(next());
    }
}
BENCHMARK(next_photo)->Arg(0)->Arg(2)->Iterations(4)->Unit(benchmark::kMillisecond)->UseManualTime();

}  // namespace
}  // namespace quillfaren
