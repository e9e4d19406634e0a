#include "vantrel/jrs/ResRef.h"

#include <gtest/gtest.h>

#include "vantrel/jrs/JobSystem.h"
#include "vantrel/jrs/ResourceTracker.h"

namespace vantrel::jrs {

/// Stands for a texture: it may die on the GPU thread only.
struct GpuValue {
    std::shared_ptr<std::vector<std::thread::id>> died_on = std::make_shared<std::vector<std::thread::id>>();
    GpuValue() = default;
    GpuValue(GpuValue&&) = default;
    ~GpuValue() {
        if (died_on) died_on->push_back(std::this_thread::get_id());
    }
};
template <>
struct ResourceTraits<GpuValue> {
    static constexpr bool gpu = true;
};

namespace {

TEST(ResRef, goes_to_the_first_claimer_of_each_life) {
    JobSystem jobs(0);
    WeakResRef<int> resource;
    resource.setup("number", "info");
    EXPECT_FALSE(resource.lock().is_valid()) << "never owned";

    // The first holder doesn't claim the resource, so the next one still can.
    auto [holder, holder_op] = resource.acquire(jobs, false);
    EXPECT_EQ(holder_op, AcquireOp::LOCKED);
    EXPECT_EQ(resource.acquire(jobs, true).op, AcquireOp::CREATED);
    EXPECT_EQ(resource.acquire(jobs, true).op, AcquireOp::LOCKED);
    holder.produce(1);

    // From now on, `acquire` gives a fresh resource of the same name. The old holder keeps its value.
    resource.replace_control_block();
    auto [fresh, fresh_op] = resource.acquire(jobs, true);
    EXPECT_EQ(fresh_op, AcquireOp::CREATED);
    EXPECT_FALSE(fresh.is_ready());
    EXPECT_EQ(*holder, 1);
    EXPECT_EQ(fresh.name(), "number");

    // After expiry the next life begins unclaimed. Once the value is ready, there is nothing left to claim.
    fresh.reset();
    EXPECT_FALSE(resource.lock().is_valid());
    auto revived = resource.acquire(jobs, false).ref;
    revived.produce(2);
    EXPECT_EQ(resource.acquire(jobs, true).op, AcquireOp::LOCKED);
    EXPECT_EQ(*resource.lock(), 2);
}

TEST(ResRef, shares_and_releases_its_value) {
    JobSystem jobs(0);
    auto value = std::make_shared<int>(5);
    const std::weak_ptr<int> watched = value;
    auto ref = make_resource<std::shared_ptr<int>>(jobs, "shared");
    ref.produce(std::move(value));
    auto shared = ref.share();
    ref.reset();
    EXPECT_EQ(**shared, 5);
    shared.reset();
    EXPECT_TRUE(watched.expired());
}

TEST(ResRef, destroys_gpu_values_on_the_gpu_thread) {
    std::shared_ptr<std::vector<std::thread::id>> died_on;
    ResRef<GpuValue> outlives_jobs;
    {
        JobSystem jobs(1);
        jobs.set_gpu_thread();
        auto ref = make_resource<GpuValue>(jobs, "texture");
        GpuValue value;
        died_on = value.died_on;
        ref.produce(std::move(value));
        std::thread([dropped = std::move(ref)]() mutable { dropped.reset(); }).join();
        EXPECT_TRUE(died_on->empty());
        EXPECT_EQ(jobs.run_gpu_jobs(1.0F).count, 1);
        EXPECT_EQ(died_on->size(), 1U);

        // What is still queued at the end dies with the job system.
        auto late = make_resource<GpuValue>(jobs, "late");
        late.produce(GpuValue{});
        late->died_on = died_on;
        std::thread([dropped = std::move(late)]() mutable { dropped.reset(); }).join();
        EXPECT_EQ(died_on->size(), 1U);

        outlives_jobs = make_resource<GpuValue>(jobs, "outlives the jobs");
        outlives_jobs.produce(GpuValue{});
        outlives_jobs->died_on = died_on;
    }
    EXPECT_EQ(died_on->size(), 2U);
    outlives_jobs.reset();
    EXPECT_EQ(*died_on, std::vector(3, std::this_thread::get_id()));
}

TEST(ResRefDeathTest, meets_broken_promises_with_an_assertion) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    JobSystem jobs(0);
    auto ref = make_resource<int>(jobs, "number");
    EXPECT_DEATH(static_cast<void>(*ref), "Resource not ready and not failed");
    EXPECT_DEATH(ResRef<int>().produce(1), "Resource not valid");
    ref.produce(1);
    EXPECT_DEATH(ref.produce(2), "Resource not 'valid and not ready'");
    WeakResRef<int> resource;
    EXPECT_DEATH(resource.replace_control_block(), "what\\?");
    resource.setup("name");
    EXPECT_DEATH(resource.setup("name"), "Resource already setup");
}

TEST(ResourceTracker, knows_living_and_dead_resources) {
    JobSystem jobs(0);
    ResourceTracker tracker;
    tracker.install();
    auto kept = make_resource<std::vector<int>>(jobs, "kept", "a file");
    kept.produce({});
    make_resource<int>(jobs, "dropped");
    const std::string summary = tracker.grouped_summary();
    EXPECT_NE(summary.find("kept:      1 [24 B RAM | 0 B VRAM]"), std::string::npos) << summary;
    EXPECT_EQ(summary.find("dropped"), std::string::npos) << summary;
}

}  // namespace
}  // namespace vantrel::jrs
