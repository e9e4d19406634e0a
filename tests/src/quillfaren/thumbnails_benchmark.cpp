#include <benchmark/benchmark.h>

#include <chrono>
#include <fstream>

#include "quillfaren/Handles.h"
#include "quillfaren/photo/Photo.h"
#include "quillfaren/thumbnails/ThumbnailProvider.h"
#include "sample_photos/photos.h"
#include "tests/src/quillfaren/ApplicationFixture.h"
#include "vantrel/common/compute_api.h"
#include "vantrel/jrs/JobSystem.h"

/// How long a user waits for a window full of thumbnails: 40 raw files of 24 megapixels, on first sight and when the
/// folder's database has them. Run it with tests/with_display.sh.
namespace quillfaren {
namespace {

namespace fs = std::filesystem;

constexpr int photo_count = 40;

class BenchmarkApplication : public ApplicationFixture {
public:
    BenchmarkApplication() {
        SetUpTestSuite();
        [[maybe_unused]] static const auto api = vantrel::select_compute_api(vantrel::ComputeAPI::None);
        application->engine().jobs().start_halide_device_worker();
    }
    ~BenchmarkApplication() override { TearDownTestSuite(); }
    void TestBody() override {}

    using ApplicationFixture::application;
};

const fs::path& folder_of_raw_files() {
    static const fs::path folder = fs::temp_directory_path() / "quillfaren_thumbnails_benchmark";
    if (fs::exists(folder)) return folder;
    fs::create_directories(folder);
    auto shot = sample_photos::photos()[0].shot;
    shot.width = 6000;
    shot.height = 4000;
    const auto bytes = *sample_photos::take_photo(shot).encode();
    const auto first = folder / "0.dng";
    std::ofstream(first, std::ios::binary)
        .write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    for (int i = 1; i < photo_count; ++i) fs::create_hard_link(first, folder / (std::to_string(i) + ".dng"));
    return folder;
}

void fill_window(benchmark::State& state, bool is_first_time) {
    const auto& folder = folder_of_raw_files();
    BenchmarkApplication all;
    auto& application = *all.application;
    auto& engine = application.engine();
    double first_picture_ms = 0, request_ms = 0;
    for (auto _ : state) {
        state.PauseTiming();
        if (is_first_time) fs::remove(folder / "quillfaren.thumb_db");
        ThumbnailProviders providers(engine);
        state.ResumeTiming();

        const auto begin = std::chrono::steady_clock::now();
        const auto elapsed_ms = [&] {
            return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - begin).count();
        };
        const auto provider = providers.open(folder, photo_count);
        std::vector<std::shared_ptr<photo::Photo>> photos;
        std::vector<EditRenderHandle> renders;
        for (int i = 0; i < photo_count; ++i) {
            const auto file = folder / (std::to_string(i) + ".dng");
            photos.push_back(std::make_shared<photo::Photo>(file, file.string() + ".qfa", provider));
            photos.back()->init_without_sidecar(engine.jobs());
            const auto edit = photos.back()->first_edit();
            renders.push_back(application.render_edit(edit, edit->adjustments, photo::Intent::THUMBNAIL, false));
        }
        request_ms += elapsed_ms() / photo_count;
        int pending = photo_count;
        while (pending > 0) {
            // As the main loop does: one frame's worth of work, then the frame.
            float weight = 0;
            for (auto run = engine.jobs().run_gpu_jobs(1.1F); run.count > 0;
                 run = engine.jobs().run_gpu_jobs(1.1F - weight)) {
                weight += run.weight;
            }
            if (weight > 0) engine.end_frame(gfx::FrameEnd::SubmitOnly);
            const int before = std::exchange(
                pending,
                static_cast<int>(std::ranges::count_if(renders, [](const auto& r) { return !r.signal.is_ready(); })));
            if (before == photo_count && pending < before) first_picture_ms += elapsed_ms();
            if (weight == 0) std::this_thread::sleep_for(std::chrono::microseconds(100));
        }

        state.PauseTiming();
        for (const auto& photo : photos) photo->thumbdb_entry_offset_ref.wait();
        state.ResumeTiming();
    }
    state.counters["first_picture_ms"] = benchmark::Counter(first_picture_ms, benchmark::Counter::kAvgIterations);
    state.counters["request_ms"] = benchmark::Counter(request_ms, benchmark::Counter::kAvgIterations);
}
BENCHMARK_CAPTURE(fill_window, first_opening, true)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(fill_window, second_opening, false)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace quillfaren
