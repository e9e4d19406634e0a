#include "vantrel/datasource/photo_memory.h"

#include <gtest/gtest.h>

namespace vantrel::ds {
namespace {

TEST(PhotoMemory, leaves_something_to_others_whatever_is_free) {
    constexpr std::uint64_t gigabyte = 1'000'000'000;
    const struct {
        const char* name;
        MachineMemory memory;
        std::uint64_t least, most;
    } cases[] = {
        {"half of a laptop", {8 * gigabyte, 4 * gigabyte, 4 * gigabyte, 0}, 2'900'000'000, 3'500'000'000},
        {"the same with photos open", {8 * gigabyte, gigabyte, gigabyte, 3 * gigabyte}, 2'900'000'000, 3'500'000'000},
        {"swap space is slow", {8 * gigabyte, 12 * gigabyte, 4 * gigabyte, 0}, 2'900'000'000, 3'500'000'000},
        {"a container", {2 * gigabyte, 2 * gigabyte, 2 * gigabyte, gigabyte}, 1'300'000'000, 1'600'000'000},
        {"hardly anything", {4 * gigabyte, gigabyte / 4, gigabyte / 4, gigabyte / 4}, 0, 0},
        {"nothing is known", {}, unlimited_memory, unlimited_memory},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_GE(room_for_photos(c.memory), c.least);
        EXPECT_LE(room_for_photos(c.memory), c.most);
        // What is left to others may be used up for a moment.
        EXPECT_GE(most_room_for_photos(c.memory), c.most / 10 * 9);
        EXPECT_LE(most_room_for_photos(c.memory), c.most == unlimited_memory ? c.most : c.most / 10 * 13 + 100'000'000);
    }
}

}  // namespace
}  // namespace vantrel::ds
