/*
 * Tests what the reports print and how they choose colours. Most tests run a report with standard
 * output captured, strip the colour codes and look for lines whose numbers can be worked out from
 * the small configuration. The colour scales are plain functions of a value and a range, so they
 * are checked directly against packed colours.
 */
#include "vantrel/blade/reports/reports.h"

#include <gmock/gmock.h>

#include "tests/src/vantrel/blade/banks.h"
#include "vantrel/blade/reports/BLADE_TextColumns.h"

namespace vantrel::BLADE {
namespace {

using testing::HasSubstr;

/// The printed text without its colours.
std::string printed_by(const std::function<void()>& print) {
    testing::internal::CaptureStdout();
    print();
    std::string text;
    bool is_color = false;
    // The state is updated after the byte has been handled. That way the escape byte, the code and
    // its closing m are all left out, and text resumes with the next byte.
    for (const char byte : testing::internal::GetCapturedStdout()) {
        if (!is_color && byte != '\33') text += byte;
        is_color = is_color ? byte != 'm' : byte == '\33';
    }
    return text;
}

// Colours are mixed by their squares: halfway from 0 to 255 is sqrt(255² / 2) = 180, not 128. The
// mix 147, 155, 0 is one third of 255 and two thirds of 190 in the same way. A range of no width
// gives the first colour or the anchor's colour, without dividing by zero.
TEST(BladeReports, color_scales) {
    constexpr PackedColor black = 0, white = 0xFFFFFF;
    const struct {
        ColorScale scale;
        float value, min, max;
        PackedColor color;
    } cases[] = {
        {minmax_color_scale(false, black, white), 2, 1, 3, pack_color(180, 180, 180)},
        {minmax_color_scale(true, black, white), 1, 0, 100, pack_color(180, 180, 180)},
        {minmax_color_scale(true, 255, white), 0, 0, 100, 255},
        {minmax_color_scale(false, 255, white), 4, 4, 4, 255},
        {anchor_colorscale(1, true), 1, 0, 3, pack_color(0, 190, 0)},
        {anchor_colorscale(1, true), 3, 0, 3, pack_color(0, 0, 255)},
        {anchor_colorscale(1, true), 0, 0, 3, pack_color(147, 155, 0)},
        {anchor_colorscale(1, false), 0, 0, 3, pack_color(255, 0, 0)},
        {anchor_colorscale(1, true), 1, 1, 1, pack_color(0, 190, 0)},
        {extended_unit_colorscale(), 0.5f, -1, 2, pack_color(180, 180, 180)},
        {extended_unit_colorscale(), -1, -1, 2, pack_color(255, 0, 0)},
        {extended_unit_colorscale(), 2, -1, 2, pack_color(0, 0, 255)},
    };
    for (const auto& c : cases) EXPECT_EQ(c.scale(c.value, c.min, c.max), c.color) << &c - cases;
}

TEST(BladeReports, columns_line_up_whatever_their_colors) {
    BLADE_TextColumns columns(2, 4);
    // Two columns, 4 characters wide. Colour codes take no width and the block counts as one
    // character; longer text is neither cut nor wrapped. The column with fewer lines is filled up
    // with blanks.
    columns.append(0, "\33[31m█{}\33[0m\nab\n", 7);
    columns.append(1, "too long");
    EXPECT_EQ(printed_by([&] { columns.print(); }), "█7   | too long | \nab   |      | \n     |      | \n");
    // The first print has used up the text, so a blank cell of one column is left.
    EXPECT_EQ(printed_by([&] { columns.print(1); }), "     | \n");
}

TEST(BladeReports, show_every_filter) {
    const std::string text = printed_by([] {
        print_technical_overview(small_config);
        print_filter_bank(make_bank(small_config));
    });
    EXPECT_THAT(text, HasSubstr("\tSoE [enabled]: 2 in range[-3.00 -> 3.00]\n"));
    // 288 filters of 7 · 7 weights with 4 bytes each.
    EXPECT_THAT(text, HasSubstr("\tTotal filter bank size: 56448 byte\n"));
    // Each quadrant covers 3 SNRs times 2 SoEs, hence six equal digits in a row.
    EXPECT_THAT(text, HasSubstr("\n quad 000000111111222222333333000000111111222222333333\n"));
    EXPECT_THAT(text, HasSubstr("| Filter 287             | \no=01 s=02 c=01         | "));
}

TEST(BladeReports, add_up_the_samples) {
    BLADE_Checkpoint checkpoint;
    checkpoint.reset(small_config);
    checkpoint.sample_counts.assign(checkpoint.num_filters(), 1);
    // The odd one out is the last filter, so it must show up in the last orientation, strength and
    // coherence: 143 + 1001 = 1144 and 47 + 1001 = 1048.
    checkpoint.sample_counts.back() = 1001;
    const std::string text = printed_by([&] { print_checkpoint_stats(checkpoint); });
    // Orientation 1, strength 2 and coherence 1 begin at 1 · 144 + 2 · 48 + 1 · 24 = 264.
    EXPECT_THAT(text, HasSubstr("\nF0264 (ori= 1 str=2 coh=1) samples  |  q0snr0soe0:          1 | "));
    EXPECT_THAT(text, HasSubstr("Number of samples per orientation:\n\t 0:        144\n\t 1:       1144\n"));
    EXPECT_THAT(text, HasSubstr("\tstr=2, coh=1:       1048\n"));

    // With no filters the report must still end properly, with no rows after its last heading.
    checkpoint.reset({.num_orientations = 0});
    EXPECT_THAT(printed_by([&] { print_checkpoint_stats(checkpoint); }), testing::EndsWith("sample counts:\n"));
}

}  // namespace
}  // namespace vantrel::BLADE
