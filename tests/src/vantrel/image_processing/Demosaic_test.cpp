/*
 * Demosaics raw samples of one plain color, and of black, and expects that color back for each of
 * the four places that red can have in a Bayer tile.
 */
#include "vantrel/image_processing/Demosaic.h"

#include <gtest/gtest.h>

#include <vector>

#include "vantrel/image_processing/cfa_patterns.h"

namespace vantrel::image_processing {
namespace {

TEST(Demosaic, nazari_gives_a_plain_surface_its_color_under_every_pattern) {
    constexpr int size = 32, range = 10000;
    // The black levels differ, so that a mix-up shows: 300 too much or too little is about 1966 in
    // the output, far above the tolerance of 400.
    constexpr std::array<std::uint16_t, 4> black{100, 700, 400, 700};
    for (const std::array<int, 3> color : {std::array{6000, 3000, 1000}, {0, 0, 0}}) {
        for (int red = 0; red < 4; ++red) {
            SCOPED_TRACE(red);
            // The values 0 to 3 give the offsets (0, 0), (1, 0), (0, 1) and (1, 1).
            const CfaLayout cfa{CfaKind::bayer, red % 2, red / 2};
            std::vector<std::uint16_t> samples;
            for (int site = 0; site < size * size; ++site) {
                const std::size_t c = color_at(cfa, site % size, site / size);
                samples.push_back(static_cast<std::uint16_t>(black[c] + color[c]));
            }
            DemosaicTask task{.raw_buffer = HalideBuffer<std::uint16_t, 2>::view(samples.data(), {size, size}),
                              .cfa = cfa,
                              .black_levels = black,
                              .white_point = 700 + range,
                              .output = HalideBuffer<std::uint16_t, 3>({size, size, 3})};
            task.output.allocate_host();
            ASSERT_TRUE(demosaic_bayer_nazari_uint16(task, "surface"));
            task.output.copy_to_host();
            for (int c = 0; c < 3; ++c) {
                // Full range becomes 65535, so 6000 of 10000 must come out near 39321.
                EXPECT_NEAR(task.output(16, 15, c), color[static_cast<std::size_t>(c)] * 65535 / range, 400);
            }
        }
    }
}

}  // namespace
}  // namespace vantrel::image_processing
