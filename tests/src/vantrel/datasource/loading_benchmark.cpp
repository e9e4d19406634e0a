#include <benchmark/benchmark.h>

#include <cstdlib>

#include "sample_photos/photos.h"
#include "tests/src/vantrel/datasource/load.h"
#include "tests/src/vantrel/datasource/test_files.h"
#include "vantrel/datasource/LibRawFile.h"
#include "vantrel/datasource/read_raw_header.h"
#include "vantrel/rawspeed/RawParser.h"

/// Loads a 24-megapixel DNG file from the page cache into a full-colour image. For comparison, LibRaw's own program
/// does so at half size, and in full with its fastest demosaicing.
namespace vantrel::ds {
namespace {

const sample_photos::DngFile& first_sample_photo() {
    static const auto file = take_photo(sample_photos::photos().front().shot);
    return file;
}

const std::filesystem::path& photo(bool compressed) {
    const auto write = [](const char* name, bool with_compression) {
        auto stored = first_sample_photo();
        stored.compression =
            with_compression ? sample_photos::Compression::lossless_jpeg : sample_photos::Compression::none;
        return std::make_unique<TemporaryFile>(name, *stored.encode());
    };
    static const auto plain_file = write("benchmark.dng", false);
    static const auto compressed_file = write("benchmark_compressed.dng", true);
    return (compressed ? compressed_file : plain_file)->path();
}

void quillfaren(benchmark::State& state, bool compressed) {
    const auto& path = photo(compressed);
    for (auto _ : state) {
        const auto loaded = load(make_raw_file_data_source(nullptr, path));
        if (!loaded) state.SkipWithError(loaded.error().message.c_str());
    }
}

void thumbnail(benchmark::State& state, bool compressed) {
    const auto& path = photo(compressed);
    for (auto _ : state) {
        const auto loaded = load_eighth(make_raw_file_data_source(nullptr, path));
        if (!loaded) state.SkipWithError(loaded.error().message.c_str());
    }
}

void dcraw_emu(benchmark::State& state, bool compressed, const char* options) {
    const std::string command =
        std::string{"dcraw_emu "} + options + " -Z - " + photo(compressed).string() + " > /dev/null";
    for (auto _ : state) {
        if (std::system(command.c_str()) != 0) state.SkipWithError("dcraw_emu failed.");
    }
}

#define COMPARE(name, compressed)                                                                                   \
    BENCHMARK_CAPTURE(quillfaren, name, compressed)->UseRealTime()->Unit(benchmark::kMillisecond);                  \
    BENCHMARK_CAPTURE(thumbnail, name, compressed)->UseRealTime()->Unit(benchmark::kMillisecond);                   \
    BENCHMARK_CAPTURE(dcraw_emu, name##_half_size, compressed, "-h")->UseRealTime()->Unit(benchmark::kMillisecond); \
    BENCHMARK_CAPTURE(dcraw_emu, name##_full_size, compressed, "-q 0")->UseRealTime()->Unit(benchmark::kMillisecond)

COMPARE(uncompressed, false);
COMPARE(compressed, true);

/// Decodes the samples of the same photo from a lossless NEF file of 14 bits.
void nef_samples(benchmark::State& state, bool with_libraw) {
    static const auto file = as_nef(first_sample_photo()).encode();
    for (auto _ : state) {
        if (with_libraw) {
            if ((*LibRawFile::open(file))->unpack() != LIBRAW_SUCCESS) state.SkipWithError("LibRaw failed.");
            continue;
        }
        const auto decoder = rawspeed::RawParser(file, read_raw_header).getDecoder();
        decoder->checkSupport(nullptr);
        decoder->decodeMetaData();
        benchmark::DoNotOptimize(decoder->decodeRaw());
    }
}
BENCHMARK_CAPTURE(nef_samples, quillfaren, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(nef_samples, libraw, true)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace vantrel::ds
