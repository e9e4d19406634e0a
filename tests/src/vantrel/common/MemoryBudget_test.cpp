#include "vantrel/common/MemoryBudget.h"

#include <gtest/gtest.h>

#include <string>

namespace vantrel {
namespace {

class MemoryBudgetTest : public testing::Test {
protected:
    using Turn = MemoryBudget::Turn;

    std::shared_ptr<MemoryBudget::Claim> claim(char name, std::uint64_t size_bytes, Turn turn) {
        return budget.claim(size_bytes, turn, [this, name](MemoryBudget::Answer answer) {
            answers += name;
            if (answer != MemoryBudget::Answer::given) answers += answer == MemoryBudget::Answer::refused ? '!' : '?';
        });
    }

    MemoryBudget::Room room{.comfortable_bytes = 80, .most_bytes = 100};
    MemoryBudget budget{[this] { return room; }};
    std::string answers;
};

TEST_F(MemoryBudgetTest, serves_in_turn_and_as_soon_as_a_part_is_back) {
    auto shown = claim('a', 60, Turn::shown);
    auto neighbour = claim('b', 30, Turn::neighbour);
    EXPECT_EQ(answers, "ab");
    const auto later_neighbour = claim('c', 5, Turn::neighbour);
    EXPECT_EQ(answers, "abc");
    auto first_export = claim('d', 50, Turn::next_export);
    auto second_export = claim('e', 1, Turn::next_export);
    const auto next_shown = claim('f', 40, Turn::shown);
    EXPECT_EQ(answers, "abc") << "Nobody overtakes the next in turn, however little it takes.";
    neighbour.reset();
    EXPECT_EQ(answers, "abc");
    shown.reset();
    EXPECT_EQ(answers, "abcfde");
    // What is dropped in the queue makes way too.
    auto waiting = claim('g', 50, Turn::shown);
    const auto behind = claim('h', 1, Turn::next_export);
    waiting.reset();
    EXPECT_EQ(answers, "abcfdeg?h");
}

TEST_F(MemoryBudgetTest, an_open_photo_is_exported_before_the_next_one_is_shown) {
    auto first = claim('a', 80, Turn::shown);
    const auto next = claim('b', 80, Turn::shown);
    auto exported = claim('c', 10, Turn::export_in_work);
    EXPECT_EQ(answers, "ac");
    exported.reset();
    first.reset();
    EXPECT_EQ(answers, "acb");
}

TEST_F(MemoryBudgetTest, counts_what_is_claimed_until_it_is_free_again) {
    auto shown = claim('a', 50, Turn::shown);
    EXPECT_TRUE(budget.fits(30));
    EXPECT_FALSE(budget.fits(31));
    shown->raise(60, Turn::neighbour);
    shown->raise(20, Turn::neighbour);
    EXPECT_TRUE(budget.fits(20));
    EXPECT_FALSE(budget.fits(21));
    room.comfortable_bytes = 50;
    EXPECT_FALSE(budget.fits(0)) << "Another program has taken it.";
    shown.reset();
    EXPECT_TRUE(budget.fits(50));
}

TEST_F(MemoryBudgetTest, lets_nobody_wait_for_ever) {
    const auto shown = claim('a', 500, Turn::shown);
    EXPECT_EQ(answers, "a") << "Whether that works out is seen when the photo is read.";
    const auto exported = claim('b', 500, Turn::next_export);
    EXPECT_EQ(budget.hopeless_export(), Turn::next_export);
    budget.refuse_hopeless_export();
    EXPECT_EQ(answers, "ab!");
    EXPECT_FALSE(budget.is_anyone_waiting());
}

}  // namespace
}  // namespace vantrel
