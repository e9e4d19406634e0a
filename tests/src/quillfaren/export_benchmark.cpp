#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <algorithm>
#include <chrono>
#include <fstream>
#include <span>

#include "quillfaren/export/Exporter.h"
#include "quillfaren/photo/Photo.h"
#include "sample_photos/photos.h"
#include "tests/src/quillfaren/BenchmarkApplication.h"
#include "vantrel/Engine.h"

/// How long a user waits for JPEG files of 24 megapixels, beside two well-known command-line tools that do the same
/// with fewer steps: one process for each photo, as many at a time as there are processors. Run it with
/// tests/with_display.sh.
namespace quillfaren {
namespace {

namespace fs = std::filesystem;

/// Different pictures, so that no cache helps.
std::vector<fs::path> raw_files(std::int64_t count) {
    const auto folder = fs::temp_directory_path() / "quillfaren_export_benchmark";
    fs::create_directories(folder);
    std::vector<fs::path> files;
    for (std::size_t i = 0; i < static_cast<std::size_t>(count); ++i) {
        files.push_back(folder / fmt::format("{:02}.dng", i));
        if (fs::exists(files.back())) continue;
        const auto samples = sample_photos::photos();
        auto shot = samples[i % samples.size()].shot;
        shot.width = 6000;
        shot.height = 4000;
        const auto bytes = *sample_photos::take_photo(shot).encode();
        std::ofstream(files.back(), std::ios::binary)
            .write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    }
    return files;
}

void count_photos(benchmark::State& state) {
    state.counters["time_per_photo"] = benchmark::Counter(static_cast<double>(state.iterations() * state.range(0)),
                                                          benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}

void export_photos(benchmark::State& state, float noise_amplitude) {
    const auto files = raw_files(state.range(0));
    BenchmarkApplication all;
    auto& application = *all.application;
    auto& engine = application.engine();
    auto& exporter = application.exporter();
    std::vector<double> pauses_ms;
    const auto export_album = [&](std::span<const fs::path> album) {
        for (int index = 0; const auto& file : album) {
            const auto photo = std::make_shared<photo::Photo>(file, file.string() + ".qfa", nullptr);
            photo->init_without_sidecar(engine.jobs());
            photo->first_edit()->adjustments->raw_noise_amplitude.set(noise_amplitude);
            exporter.export_numbered(photo->first_edit(), index++, {.folder = file.parent_path()}, {});
        }
        while (!exporter.exports().empty()) {
            const auto begin = std::chrono::steady_clock::now();
            const bool worked = engine.jobs().run_gpu_jobs(1.1F).count > 0;
            if (worked) {
                engine.end_frame(gfx::FrameEnd::SubmitOnly);
                pauses_ms.push_back(
                    std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - begin).count());
            } else {
                std::this_thread::sleep_for(std::chrono::microseconds(100));
            }
            exporter.collect_finished();
        }
    };
    // As in a program that has shown photos already.
    export_album(std::span(files).first(1));
    pauses_ms.clear();
    for (auto _ : state) export_album(files);
    // What the interface has to wait for.
    std::ranges::sort(pauses_ms);
    state.counters["median_pause_ms"] = pauses_ms[pauses_ms.size() / 2];
    state.counters["99_percent_pause_ms"] = pauses_ms[pauses_ms.size() * 99 / 100];
    state.counters["longest_pause_ms"] = pauses_ms.back();
    count_photos(state);
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    state.counters["peak_memory_mb"] = static_cast<double>(usage.ru_maxrss) / 1024;
}
BENCHMARK_CAPTURE(export_photos, plain, 0.0F)->Arg(1)->Arg(20)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(export_photos, denoised, 0.1F)->Arg(1)->Arg(20)->Unit(benchmark::kMillisecond)->UseRealTime();

void command_line_tools(benchmark::State& state) {
    std::string names;
    for (const auto& file : raw_files(state.range(0))) names += file.string() + "\n";
    const auto list = fs::temp_directory_path() / "quillfaren_export_benchmark" / "list";
    std::ofstream(list) << names;
    const auto command = fmt::format(
        "xargs -a '{}' -P $(nproc) -I{{}} sh -c 'dcraw_emu -w -Z - {{}} | cjpeg -quality 80 -rgb > {{}}.jpg'",
        list.string());
    for (auto _ : state) {
        if (std::system(command.c_str()) != 0) state.SkipWithError("The tools failed");
    }
    count_photos(state);
}
BENCHMARK(command_line_tools)->Arg(1)->Arg(20)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace quillfaren
