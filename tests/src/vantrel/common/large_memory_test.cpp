#include "vantrel/common/large_memory.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <vector>

namespace vantrel {
namespace {

TEST(LargeMemory, comes_from_the_heap_when_addresses_are_limited) {
    const auto run = [] {
        rlim_t used_pages = 0;
        std::ifstream("/proc/self/statm") >> used_pages;
        const rlim_t limit = used_pages * static_cast<rlim_t>(::sysconf(_SC_PAGESIZE)) + (rlim_t{1} << 30);
        const rlimit addresses{limit, limit};
        ::setrlimit(RLIMIT_AS, &addresses);
        lma_init();
        std::_Exit(lma_aligned_alloc(128, 5'000'000) ? 0 : 1);
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

TEST(LargeMemory, gives_blocks_that_do_not_overlap) {
    const std::size_t sizes_bytes[] = {0, 1, 200'000, 262'144, 1'000'000, 1'048'576, 5'000'000, 40'000'000};
    const auto check = [&] {
        std::vector<std::pair<unsigned char*, std::size_t>> blocks;
        for (int round = 0; round < 3; round++) {
            for (const std::size_t size : sizes_bytes) {
                auto* block = static_cast<unsigned char*>(lma_aligned_alloc(128, size));
                ASSERT_NE(block, nullptr);
                EXPECT_EQ(reinterpret_cast<std::uintptr_t>(block) % 128, 0U);
                std::memset(block, static_cast<int>(blocks.size()), size);
                blocks.emplace_back(block, size);
            }
        }
        for (std::size_t i = 0; i < blocks.size(); i++) {
            const auto [block, size] = blocks[i];
            EXPECT_TRUE(std::all_of(block, block + size, [&](unsigned char byte) { return byte == i; })) << size;
            lma_aligned_free(block);
        }
    };
    void* from_heap = lma_aligned_alloc(128, 5'000'000);
    lma_init();
    check();
    check();  // From freed blocks this time.
    lma_aligned_free(from_heap);
    lma_aligned_free(nullptr);
    EXPECT_EQ(lma_aligned_alloc(128, SIZE_MAX - 64), nullptr);
}

}  // namespace
}  // namespace vantrel
