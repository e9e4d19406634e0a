#include "vantrel/common/MemoryBudget.h"

#include <gtest/gtest.h>

namespace vantrel {
namespace {

TEST(MemoryBudget, counts_what_is_reserved_until_it_is_free_again) {
    std::uint64_t room = 100;
    MemoryBudget budget([&] { return room; });
    auto shown = budget.reserve(60);
    EXPECT_TRUE(budget.fits(40));
    EXPECT_FALSE(budget.fits(41));
    // Its bytes may not be taken yet, and nobody else counts on them.
    const auto next = budget.reserve(30);
    EXPECT_FALSE(budget.fits(40));
    shown->grow_to(70);
    shown->grow_to(20);
    EXPECT_TRUE(budget.fits(0));
    EXPECT_FALSE(budget.fits(1));

    room = 50;
    EXPECT_FALSE(budget.fits(0)) << "Another program has taken it.";
    shown.reset();
    EXPECT_TRUE(budget.fits(20));
}

}  // namespace
}  // namespace vantrel
