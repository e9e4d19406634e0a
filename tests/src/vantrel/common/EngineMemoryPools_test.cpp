#include "vantrel/common/EngineMemoryPools.h"

#include <gtest/gtest.h>

#include <array>
#include <vector>

namespace vantrel {
namespace {

struct Record {
    explicit Record(std::size_t value) : number(value) { living++; }
    virtual ~Record() { living--; }
    virtual bool is_intact() const = 0;

    std::size_t number;
    static inline int living = 0;
};

template <std::size_t count>
struct SizedRecord final : Record {
    explicit SizedRecord(std::size_t value) : Record(value) { numbers.fill(value); }
    bool is_intact() const override { return numbers.front() == number && numbers.back() == number; }
    std::array<std::size_t, count> numbers;
};

TEST(EngineMemoryPools, holds_records_of_all_sizes_beyond_its_own_life) {
    std::vector<PooledPtr<Record>> records;
    {
        const EngineMemoryPools pools;
        for (std::size_t i = 0; i < 3000; i++) {
            records.push_back(make_pooled<SizedRecord<1>>(pools.allocator(), i));
            records.push_back(make_pooled<SizedRecord<20>>(pools.allocator(), i));
            records.push_back(make_pooled<SizedRecord<126>>(pools.allocator(), i));
            records.push_back(make_pooled<SizedRecord<500>>(pools.allocator(), i));
            if (i % 3 == 0) records.erase(records.end() - 3, records.end() - 1);
        }
    }
    for (const auto& record : records) ASSERT_TRUE(record->is_intact());
    records.clear();
    EXPECT_EQ(Record::living, 0);
}

}  // namespace
}  // namespace vantrel
