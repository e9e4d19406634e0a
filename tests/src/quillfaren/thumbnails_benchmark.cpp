#include <benchmark/benchmark.h>

#include <chrono>

#include "quillfaren/photo/DirectoryScanResult.h"
#include "quillfaren/rendering/Handles.h"
#include "quillfaren/thumbnails/ThumbnailProvider.h"
#include "tests/src/quillfaren/BenchmarkApplication.h"

/// How long a user waits for a window full of thumbnails: 40 raw files of 24 megapixels in the middle of a folder, on
/// first sight and when the folder's database has them. Run it with tests/with_display.sh.
namespace quillfaren {
namespace {

namespace fs = std::filesystem;

constexpr std::size_t window_size = 40;

void fill_window(benchmark::State& state, bool is_first_time) {
    const auto folder = folder_of_raw_files(state.range(0));
    BenchmarkApplication all;
    auto& application = *all.application;
    auto& engine = application.engine();
    double first_picture_ms = 0, scan_ms = 0, requests_ms = 0;
    for (auto _ : state) {
        state.PauseTiming();
        if (is_first_time) fs::remove(folder / "quillfaren.thumb_db");
        ThumbnailProviders providers(engine);
        state.ResumeTiming();

        const auto begin = std::chrono::steady_clock::now();
        const auto elapsed_ms = [&] {
            return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - begin).count();
        };
        const auto opened = photo::prepare_open_file(
            folder, false, false,
            [&](const fs::path& directory, std::uint64_t count) { return providers.open(directory, count); },
            engine.jobs());
        scan_ms += elapsed_ms();
        for (const auto& photo : opened.sequence->photos) {
            photo::prefetch_exif_data(*photo, engine.jobs(), engine.camera_metadata_resource());
        }
        const auto middle = (opened.sequence->visible_edits.size() - window_size) / 2;
        const auto window = std::span(opened.sequence->visible_edits).subspan(middle, window_size);
        std::vector<EditRenderHandle> renders;
        for (int urgency = 1000; const auto& edit : window) {
            for (photo::LoadPriorities* wanted : {static_cast<photo::LoadPriorities*>(edit.get()),
                                                  static_cast<photo::LoadPriorities*>(edit->photo().get())}) {
                wanted->priorities[photo::LoadPriorities::GRID_SLOT] = urgency;
            }
            --urgency;
            renders.push_back(application.render_edit(edit, edit->adjustments, photo::Intent::THUMBNAIL, false));
        }
        requests_ms += elapsed_ms();
        for (auto pending = window_size; pending > 0;) {
            // As the main loop does: one frame's worth of work, then the frame.
            float weight = 0;
            for (auto run = engine.jobs().run_gpu_jobs(1.1F); run.count > 0;
                 run = engine.jobs().run_gpu_jobs(1.1F - weight)) {
                weight += run.weight;
            }
            if (weight > 0) engine.end_frame(gfx::FrameEnd::SubmitOnly);
            const auto left =
                std::ranges::count_if(renders, [](const auto& render) { return !render.signal.is_ready(); });
            const auto before = std::exchange(pending, static_cast<std::size_t>(left));
            if (before == window_size && pending < before) first_picture_ms += elapsed_ms();
            if (weight == 0) std::this_thread::sleep_for(std::chrono::microseconds(100));
        }

        state.PauseTiming();
        for (const auto& edit : window) edit->photo()->thumbdb_entry_offset_ref.wait();
        state.ResumeTiming();
    }
    for (const auto& [name, sum] :
         {std::pair{"scan_ms", scan_ms}, {"requests_ms", requests_ms}, {"first_picture_ms", first_picture_ms}}) {
        state.counters[name] = benchmark::Counter(sum, benchmark::Counter::kAvgIterations);
    }
}
BENCHMARK_CAPTURE(fill_window, first_opening, true)->Arg(40)->Arg(10000)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(fill_window, second_opening, false)
    ->Arg(40)
    ->Arg(10000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
}  // namespace quillfaren
