#include "sample_photos/photos.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "vantrel/common/atomic_file.h"

namespace sample_photos {
namespace {

const Camera nikon{.make = "NIKON CORPORATION",
                   .model = "NIKON D750",
                   .file_prefix = "DSC_",
                   .filters = FilterPattern::bayer("RGGB"),
                   .bits = 14,
                   .black_levels = {600, 600, 600, 600},
                   .white_level = 15520,
                   .masked_left = 0,
                   .masked_top = 0,
                   .full_well = 80000,
                   .read_noise = 5,
                   .daylight_matrix = {0.9020, -0.2890, -0.0715, -0.4535, 1.2436, 0.2348, -0.0934, 0.1919, 0.7086},
                   .tungsten_matrix = {1.0050, -0.3560, -0.0830, -0.4310, 1.1920, 0.2720, -0.0710, 0.1740, 0.6550},
                   .compression = Compression::lossless_jpeg,
                   .tile_size = 256};
const Camera canon{.make = "Canon",
                   .model = "Canon EOS 6D",
                   .file_prefix = "IMG_",
                   .filters = FilterPattern::bayer("GBRG"),
                   .bits = 14,
                   .black_levels = {2047, 2048, 2048, 2049},
                   .white_level = 15000,
                   .masked_left = 72,
                   .masked_top = 52,
                   .full_well = 75000,
                   .read_noise = 14,
                   .daylight_matrix = {0.7034, -0.0804, -0.1014, -0.4420, 1.2564, 0.2058, -0.0851, 0.1994, 0.5758},
                   .tungsten_matrix = {0.7890, -0.1480, -0.1090, -0.4150, 1.2010, 0.2450, -0.0640, 0.1780, 0.5320},
                   .compression = Compression::lossless_jpeg,
                   .tile_size = 0};
const Camera sony{.make = "SONY",
                  .model = "ILCE-7M3",
                  .file_prefix = "DSC0",
                  .filters = FilterPattern::bayer("RGGB"),
                  .bits = 14,
                  .black_levels = {512, 512, 512, 512},
                  .white_level = 16300,
                  .masked_left = 0,
                  .masked_top = 0,
                  .full_well = 90000,
                  .read_noise = 4,
                  .daylight_matrix = {0.7374, -0.2389, -0.0551, -0.5435, 1.3162, 0.2519, -0.1006, 0.1795, 0.6552},
                  .tungsten_matrix = {},
                  .compression = Compression::none,
                  .tile_size = 0};
const Camera fujifilm{.make = "FUJIFILM",
                      .model = "X-T3",
                      .file_prefix = "DSCF",
                      .filters = FilterPattern::xtrans(),
                      .bits = 14,
                      .black_levels = {1022, 1022, 1022, 1022},
                      .white_level = 16383,
                      .masked_left = 0,
                      .masked_top = 0,
                      .full_well = 45000,
                      .read_noise = 3,
                      .daylight_matrix = {1.3426, -0.6334, -0.1177, -0.4244, 1.2136, 0.2371, -0.0580, 0.1303, 0.5980},
                      .tungsten_matrix = {1.4900, -0.7480, -0.1220, -0.4010, 1.1600, 0.2710, -0.0470, 0.1230, 0.5490},
                      .compression = Compression::lossless_jpeg,
                      .tile_size = 0};
const Camera olympus{.make = "OLYMPUS CORPORATION",
                     .model = "E-M5MarkII",
                     .file_prefix = "P601",
                     .filters = FilterPattern::bayer("GRBG"),
                     .bits = 12,
                     .black_levels = {255, 256, 256, 255},
                     .white_level = 4095,
                     .masked_left = 0,
                     .masked_top = 0,
                     .full_well = 25000,
                     .read_noise = 3,
                     .daylight_matrix = {0.9422, -0.3258, -0.0711, -0.2655, 1.0898, 0.2015, -0.0512, 0.1354, 0.5512},
                     .tungsten_matrix = {},
                     .compression = Compression::none,
                     .tile_size = 0};

const Lens nikon_35{
    "AF-S Zoom-Nikkor 24-70mm f/2.8G ED", {24, 70, 2.8, 2.8}, 35, {0.01046f, -0.03445f, 0.04427f}, {1, 0}, {1, 0}, {}};
const Lens nikon_50{"AF-S Nikkor 50mm f/1.4G",       {50, 50, 1.4, 1.4},        50,
                    {0.00211f, -0.01098f, 0.00167f}, {1.0003664f, -0.0001128f}, {0.9998457f, 0.000151f},
                    {-0.0856f, 0.1889f, -0.4171f}};
const Lens canon_24{"EF24-105mm f/4L IS USM",      {24, 105, 4, 4},           24,
                    {0.017263f, -0.049244f, 0.0f}, {1.0011673f, -0.0000336f}, {1.000182f, -0.0000857f},
                    {-0.7823f, 0.8454f, -0.8131f}};
const Lens canon_70{"EF24-105mm f/4L IS USM",     {24, 105, 4, 4},          70,
                    {0.0f, 0.009685f, 0.0f},      {0.9998413f, 0.0000545f}, {0.9999358f, -0.0001606f},
                    {-0.4297f, 0.1397f, -0.0142f}};
const Lens sony_24{"FE 24-105mm F4 G OSS",    {24, 105, 4, 4},    24, {0.02663f, -0.09353f, 0.06181f},
                   {1.0002746f, -0.0000108f}, {1.0001331f, 0.0f}, {}};
const Lens fujifilm_18{"XF18-55mmF2.8-4 R LM OIS",      {18, 55, 2.8, 4},        18,
                       {0.02808f, -0.10604f, 0.07041f}, {1.00066f, -0.0001885f}, {0.9998316f, 0.0001738f},
                       {-0.3676f, 0.0019f, -0.0094f}};
const Lens olympus_40{"OLYMPUS M.12-40mm F2.8",     {12, 40, 2.8, 2.8},       40,
                      {0.0f, 0.00408f, 0.0f},       {0.9999588f, 0.0000001f}, {0.9999736f, -0.0000046f},
                      {-0.0729f, -0.0871f, 0.0583f}};

const SamplePhoto all_photos[] = {
    {412,
     "Colour chart in daylight",
     "2024:06:01 10:12:31",
     {color_chart, nikon, nikon_50, daylight, 6016, 4016, 0.0f, 8.0f, 1.0 / 125, 100}},
    {418,
     "Mountain lake at noon",
     "2024:06:01 12:34:56",
     {mountain_lake, nikon, nikon_35, daylight, 3936, 2624, 0.2f, 11.0f, 1.0 / 250, 100}},
    {419,
     "Mountain lake, two stops darker",
     "2024:06:01 12:35:02",
     {mountain_lake, nikon, nikon_35, daylight, 3008, 2000, -1.8f, 11.0f, 1.0 / 1000, 100}},
    {437,
     "Mountain lake at sunset",
     "2024:06:01 21:08:40",
     {mountain_sunset, nikon, nikon_35, sunrise, 3936, 2624, 0.0f, 8.0f, 1.0 / 60, 200}},
    {460,
     "Fruit by the window",
     "2024:06:02 09:41:17",
     {fruit, nikon, nikon_50, flash, 3936, 2624, -0.3f, 4.0f, 1.0 / 80, 400, 8}},
    {471,
     "City at night",
     "2024:06:02 23:15:09",
     {city_night, nikon, nikon_35, sunrise, 3936, 2624, 0.0f, 2.8f, 1.0 / 20, 6400}},
    {2207,
     "Brick wall, wide angle",
     "2024:06:08 14:02:55",
     {brick_wall, canon, canon_24, daylight, 4272, 2848, -0.2f, 8.0f, 1.0 / 200, 100}},
    {2211,
     "Poppies",
     "2024:06:08 15:26:10",
     {poppies, canon, canon_70, daylight, 3648, 2432, -0.2f, 4.0f, 1.0 / 640, 100}},
    {2212,
     "Poppies, upright",
     "2024:06:08 15:27:44",
     {poppies, canon, canon_70, shade, 3072, 2048, 0.3f, 4.0f, 1.0 / 320, 200, 6}},
    {2230, "Dunes", "2024:06:09 07:20:33", {dunes, canon, canon_70, flash, 3072, 2048, -0.1f, 11.0f, 1.0 / 160, 100}},
    {2248,
     "Colour chart under a bulb",
     "2024:06:09 20:45:12",
     {color_chart, canon, canon_70, tungsten, 3072, 2048, -0.5f, 5.6f, 1.0 / 30, 1600}},
    {1034,
     "Balloons",
     "2024:06:15 06:18:21",
     {balloons, fujifilm, fujifilm_18, flash, 4176, 2784, -0.1f, 5.6f, 1.0 / 500, 160}},
    {1041,
     "Stained glass",
     "2024:06:15 11:03:48",
     {stained_glass, fujifilm, fujifilm_18, daylight, 3120, 2080, -1.0f, 4.0f, 1.0 / 60, 800, 8}},
    {1058,
     "Test patterns through an X-Trans sensor",
     "2024:06:15 16:30:00",
     {test_patterns, fujifilm, fujifilm_18, daylight, 3120, 2080, 0.0f, 8.0f, 1.0 / 125, 160}},
    {5120,
     "Milky way",
     "2024:07:05 01:12:07",
     {milky_way, sony, sony_24, daylight, 3936, 2624, 0.6f, 4.0f, 15.0, 12800}},
    {5133,
     "Street lights in the rain",
     "2024:07:05 22:48:30",
     {street_lights, sony, sony_24, sunrise, 3072, 2048, 0.0f, 4.0f, 1.0 / 50, 3200}},
    {5140,
     "Sailing boats",
     "2024:07:06 13:55:04",
     {sailing_boats, sony, sony_24, daylight, 3936, 2624, 0.4f, 8.0f, 1.0 / 800, 100}},
    {5151,
     "Test patterns",
     "2024:07:06 16:10:00",
     {test_patterns, sony, sony_24, daylight, 3072, 2048, 0.0f, 8.0f, 1.0 / 125, 100}},
    {107,
     "Forest in the mist",
     "2024:07:13 06:47:52",
     {misty_forest, olympus, olympus_40, shade, 4000, 3000, 0.0f, 5.6f, 1.0 / 100, 200}},
    {112,
     "Forest, far too dark",
     "2024:07:13 06:49:03",
     {misty_forest, olympus, olympus_40, shade, 2880, 2160, -3.5f, 5.6f, 1.0 / 1250, 200}},
    {125,
     "Poppies, far too bright",
     "2024:07:13 12:20:38",
     {poppies, olympus, olympus_40, daylight, 2880, 2160, 1.7f, 2.8f, 1.0 / 200, 200}},
    {131,
     "Stained glass, tilted camera",
     "2024:07:13 15:31:26",
     {stained_glass, olympus, olympus_40, flash, 2880, 2160, -0.8f, 4.0f, 1.0 / 40, 1600, 3}},
};

}  // namespace

std::string SamplePhoto::file_name() const { return fmt::format("{}{:04}.dng", shot.camera.file_prefix, number); }

std::span<const SamplePhoto> photos() { return all_photos; }

vantrel::Result<void> write_photos(const std::filesystem::path& folder,
                                   void (*progress)(const std::string& file_name)) {
    std::error_code failure;
    std::filesystem::create_directories(folder, failure);
    if (failure) {
        return vantrel::Error{.context = "sample_photos",
                              .message = fmt::format("Cannot make the folder {}.", folder.string()),
                              .system_error = failure};
    }

    std::vector<const SamplePhoto*> missing;
    for (const auto& photo : all_photos) {
        if (!std::filesystem::exists(folder / photo.file_name(), failure)) missing.push_back(&photo);
    }
    // The largest photos first, so that the last ones to be drawn are small.
    std::ranges::stable_sort(missing, std::greater{},
                             [](const SamplePhoto* photo) { return photo->shot.width * photo->shot.height; });

    std::atomic<std::size_t> next = 0;
    std::mutex mutex;  // guards first_error and the calls of progress
    std::optional<vantrel::Error> first_error;
    const auto work = [&] {
        for (std::size_t i = next++; i < missing.size(); i = next++) {
            const auto& photo = *missing[i];
            {
                const std::lock_guard lock(mutex);
                if (first_error) return;
                progress(photo.file_name());
            }
            DngFile file = take_photo(photo.shot);
            file.shot.date_time = photo.date_time;
            file.shot.description = photo.description;
            const auto bytes = file.encode();
            const auto written = bytes ? vantrel::write_file_atomically(folder / photo.file_name(), *bytes)
                                       : vantrel::Result<void>(bytes.error());
            if (!written) {
                const std::lock_guard lock(mutex);
                first_error = written.error();
            }
        }
    };
    {
        std::vector<std::jthread> threads;
        for (unsigned i = 0; i < std::clamp(std::thread::hardware_concurrency(), 1u, 32u); ++i)
            threads.emplace_back(work);
    }
    if (first_error) return *first_error;
    return {};
}

}  // namespace sample_photos
