#include <benchmark/benchmark.h>

#include <chrono>

#include "tests/src/sample_photos/benchmark_photos.h"
#include "tests/src/vantrel/EngineTest.h"
#include "vantrel/adjustments/AdjustmentsModel.h"

namespace vantrel {
namespace {

/// The engine of the tests, for as long as a benchmark runs.
class BenchmarkEngine : public EngineTest {
public:
    BenchmarkEngine() { SetUpTestSuite(); }
    ~BenchmarkEngine() override { TearDownTestSuite(); }
    void TestBody() override {}

    using EngineTest::engine;
    using EngineTest::open_photo;
    using EngineTest::open_view;
    using EngineTest::run_until_ready;

    static void render(const std::shared_ptr<pipeline::PipelinePrepareHandle>& prepared,
                       const std::shared_ptr<gpu::Texture>& target) {
        const auto done = jrs::make_resource<jrs::Signal>(engine->jobs(), "done");
        engine->render({.prepared = prepared,
                        .target = target,
                        .color_info = *prepared->frame->data_frame->color_info,
                        .done = done,
                        .restart = {},
                        .semaphore_token = {}});
        run_until_ready(done);
        if (done.has_error()) throw std::runtime_error(done.result().error().to_log_string());
    }

    static std::shared_ptr<gpu::Texture> make_target() {
        return gpu::make_gpu_object<gpu::Texture>(engine->jobs(), "target");
    }
};

/// An edit in which every effect has something to do.
std::shared_ptr<AdjustmentsModel> make_edit() {
    auto edit = std::make_shared<AdjustmentsModel>();
    edit->contrast.set(1);
    edit->saturation.set(0.3F);
    edit->sharpening_strength.set(1);
    edit->color_denoise_strength.set(0.5F);
    edit->smart_curve = {{0, 0}, {0.4F, 0.5F}, {1, 1}};
    edit->hsl_hs_curve[2].y() = 1.5F;
    return edit;
}

/// Moves the exposure slider of a 24-megapixel photo in a view of the given megapixels.
void move_slider(benchmark::State& state, bool processor_only) {
    BenchmarkEngine all;
    const auto photo = all.open_photo(6000, 4000, [](int x, int y) -> std::array<float, 3> {
        return {static_cast<float>(x) / 6000, 0.5F, static_cast<float>(y) / 4000};
    });
    const auto view = all.open_view(photo);
    const auto edit = make_edit();
    view->adjustments = edit;
    view->output_bits = 16;
    view->exact_target = true;
    view->target_width = static_cast<std::size_t>(std::sqrt(static_cast<double>(state.range(0)) * 1.5e6));
    view->target_height = view->target_width * 2 / 3;
    view->geometry.zoom = static_cast<double>(view->target_width) / 6000;
    const auto lods = all.engine->lod_chain(photo, 0, nullptr);
    all.run_until_ready(photo->color_info);
    const auto prepared = all.engine->prepare(view, 0, nullptr);
    const auto target = all.make_target();
    // The first picture waits for its shaders to be compiled.
    for (int i = 0; i < 2; ++i) all.render(prepared, target);

    std::vector<std::byte> texels(gfx::size_bytes(
        {static_cast<std::uint32_t>(target->width()), static_cast<std::uint32_t>(target->height())}, target->format()));
    target->download(texels);
    gfx::set_drawing_enabled(!processor_only);
    using Clock = std::chrono::steady_clock;
    for (auto _ : state) {
        edit->base_exposure.set(1 - edit->base_exposure.value);
        const auto begin = Clock::now();
        all.render(prepared, target);
        auto time = Clock::now() - begin;
        if (!processor_only) {
            // Reading back waits for the GPU; the second time it only copies.
            target->download(texels);
            const auto finished = Clock::now();
            target->download(texels);
            time = (finished - begin) - (Clock::now() - finished);
        }
        state.SetIterationTime(std::chrono::duration<double>(time).count());
    }
    gfx::set_drawing_enabled(true);
}
BENCHMARK_CAPTURE(move_slider, processor, true)->Arg(2)->Arg(8)->Unit(benchmark::kMillisecond)->UseManualTime();
BENCHMARK_CAPTURE(move_slider, until_the_gpu_has_finished, false)
    ->Arg(2)
    ->Arg(8)
    ->Unit(benchmark::kMillisecond)
    ->UseManualTime();

/// From the raw file on disk to a picture of 2 megapixels: of the whole photo, or pixel for pixel.
void open_raw_file(benchmark::State& state, double zoom) {
    const auto file = sample_photos::benchmark_raw_file();
    BenchmarkEngine all;
    const auto target = all.make_target();
    for (auto _ : state) {
        const std::shared_ptr photo =
            all.engine->create_data_frame(ds::make_raw_file_data_source(all.engine->camera_metadata(), file));
        const auto view = all.open_view(photo);
        view->exact_target = true;
        view->target_width = 1732;
        view->target_height = 1155;
        view->geometry.zoom = zoom;
        const auto lods = all.engine->lod_chain(photo, 0, nullptr);
        const auto prepared =
            all.engine->prepare(view, pipeline::PREPARE_SOURCE_TEXTURES | pipeline::PREPARE_EFFECT_TEXTURES, nullptr);
        all.run_until_ready(photo->color_info);
        all.render(prepared, target);
    }
}
BENCHMARK_CAPTURE(open_raw_file, first_picture, 1732.0 / 6000)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(open_raw_file, full_sharpness, 1.0)->Unit(benchmark::kMillisecond)->UseRealTime();

/// Changes the noise amplitude of an open photo, and waits until all tiles of a view of 2 megapixels are denoised.
void denoise_view(benchmark::State& state, double zoom) {
    BenchmarkEngine all;
    const std::shared_ptr photo = all.engine->create_data_frame(
        ds::make_raw_file_data_source(all.engine->camera_metadata(), sample_photos::benchmark_raw_file()));
    const auto view = all.open_view(photo);
    const auto edit = std::make_shared<AdjustmentsModel>();
    view->adjustments = edit;
    view->exact_target = true;
    view->target_width = 1732;
    view->target_height = 1155;
    view->geometry.zoom = zoom;
    const auto lods = all.engine->lod_chain(photo, 0, nullptr);
    const auto prepared = all.engine->prepare(view, pipeline::PREPARE_DENOISER, nullptr);
    const auto target = all.make_target();
    all.run_until_ready(photo->color_info);
    all.render(prepared, target);
    for (auto _ : state) {
        edit->raw_noise_amplitude.set(edit->raw_noise_amplitude.value == 0.1F ? 0.11F : 0.1F);
        const auto done = jrs::make_resource<jrs::Signal>(all.engine->jobs(), "done");
        const auto clean = jrs::make_resource<jrs::Signal>(all.engine->jobs(), "restart");
        all.engine->render({.prepared = prepared,
                            .target = target,
                            .color_info = *photo->color_info,
                            .done = done,
                            .realtime = true,
                            .restart = clean,
                            .semaphore_token = {}});
        all.run_until_ready(clean);
    }
}
BENCHMARK_CAPTURE(denoise_view, whole_photo, 1732.0 / 6000)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(denoise_view, full_size, 1.0)->Unit(benchmark::kMillisecond)->UseRealTime();

/// Opens twenty raw files for thumbnails, at an eighth of their size: straight from the decoded samples, or by way of
/// the full size and the levels in between.
void open_thumbnails(benchmark::State& state, int first_level) {
    const auto file = sample_photos::benchmark_raw_file();
    BenchmarkEngine all;
    for (auto _ : state) {
        std::vector<LODRef> lods;
        for (int i = 0; i < 20; ++i) {
            const std::shared_ptr photo =
                all.engine->create_data_frame(ds::make_raw_file_data_source(all.engine->camera_metadata(), file));
            const auto token = all.engine->jobs().create_semaphore_token(all.engine->photo_semaphore());
            const auto finer = all.engine->data_frame_lod(photo, first_level, token);
            lods.push_back(all.engine->data_frame_lod(photo, 3, token));
        }
        for (const auto& lod : lods) all.run_until_ready(lod);
    }
}
BENCHMARK_CAPTURE(open_thumbnails, straight, 3)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(open_thumbnails, by_all_levels, 2)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace vantrel
