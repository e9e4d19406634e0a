#include "vexif/lens.h"

#include <gtest/gtest.h>

namespace vexif {
namespace {

TEST(SplitLensMaker, takes_makers_off_names) {
    const struct {
        const char* maker;
        const char* name;
        const char* expected_maker;
        const char* expected_rest;
    } cases[] = {
        {"NIKON CORPORATION", "NIKON D750", "Nikon", "D750"},
        {"", "canon EOS 5D Mark III", "Canon", "EOS 5D Mark III"},
        {"Sigma", "Carl  Zeiss Planar", "Sigma", "Carl  Zeiss Planar"},
        {"", "Carl Zeiss Distagon T* 2/28", "Carl Zeiss", "Distagon T* 2/28"},
        {"Konica Minolta", "Konica Minolta Dynax 5D", "Minolta", "Dynax 5D"},
        {"Petri", "Petri 55mm", "Petri", "55mm"},
        {"SONY", "ILCE-7M3", "SONY", "ILCE-7M3"},
        {"", "Nikonos V", "", "Nikonos V"},
        {"Nikon", "Nikon", "Nikon", "Nikon"},
        {"Nikon", "Nikon  ", "Nikon", "Nikon  "},
        {"", "", "", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto [maker, rest] = split_lens_maker(c.maker, c.name);
        EXPECT_EQ(maker, c.expected_maker);
        EXPECT_EQ(rest, c.expected_rest);
    }
    const std::string longest(62, 'x');
    EXPECT_EQ(split_lens_maker(longest, longest + " One").second, "One");
    EXPECT_EQ(split_lens_maker(longest + "x", longest + "x One").second, longest + "x One");
}

}  // namespace
}  // namespace vexif
