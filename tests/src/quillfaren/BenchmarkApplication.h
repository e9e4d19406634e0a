#pragma once

#include <fmt/format.h>

#include <fstream>

#include "sample_photos/photos.h"
#include "tests/src/quillfaren/ApplicationFixture.h"
#include "vantrel/Engine.h"
#include "vantrel/common/compute_api.h"
#include "vantrel/jrs/JobSystem.h"

namespace quillfaren {

/// An application with an open window, for benchmarks.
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

/// A folder with so many raw files of 24 megapixels, which stays for the next run.
inline std::filesystem::path folder_of_raw_files(std::int64_t photo_count) {
    namespace fs = std::filesystem;
    const auto folder = fs::temp_directory_path() / fmt::format("quillfaren_{}_photos", photo_count);
    if (fs::exists(folder)) return folder;
    fs::create_directories(folder);
    auto shot = sample_photos::photos()[0].shot;
    shot.width = 6000;
    shot.height = 4000;
    const auto bytes = *sample_photos::take_photo(shot).encode();
    const auto first = folder / "00000.dng";
    std::ofstream(first, std::ios::binary)
        .write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    for (int i = 1; i < photo_count; ++i) fs::create_hard_link(first, folder / fmt::format("{:05}.dng", i));
    return folder;
}

}  // namespace quillfaren
