/*
 * Measures what the job system costs: the time of one job, the throughput of a million, and a
 * Halide pipeline whose loops run either on the job system or on Halide's threads. The first and
 * the last take their own times and report medians as counters. For the last, Halide's global loop
 * hook is switched before each run, and the hook finds the job system through a global pointer.
 */
#include <HalideRuntime.h>
#include <benchmark/benchmark.h>

#include <algorithm>
#include <latch>

#include "pipelines/vantrel_bilinear_resizer_u16.h"
#include "vantrel/common/HalideBuffer.h"
#include "vantrel/jrs/JobSystem.h"

namespace vantrel::jrs {
namespace {

using Clock = std::chrono::steady_clock;

// Changes the order of the times and needs at least one. Of an even number it takes the upper
// middle one, so the third smallest of four.
double median(std::vector<double>& times) {
    const auto middle = times.begin() + static_cast<std::ptrdiff_t>(times.size() / 2);
    std::ranges::nth_element(times, middle);
    return *middle;
}

/// One job at a time, from making it to the moment when the caller knows that it is done.
void empty_job(benchmark::State& state) {
    JobSystem jobs(4);
    std::vector<double> times_us;
    for (auto _ : state) {
        const auto start = Clock::now();
        std::atomic<bool> done = false;
        auto job = make_job(jobs, "empty");
        job->set_task([&done] { done.store(true, std::memory_order_release); });
        job->submit();
        // Spins instead of sleeping, so that the time doesn't include waking this thread up.
        while (!done.load(std::memory_order_acquire)) {
        }
        times_us.push_back(std::chrono::duration<double, std::micro>(Clock::now() - start).count());
    }
    state.counters["median_us"] = median(times_us);
}
BENCHMARK(empty_job)->UseRealTime();

/// A million jobs, made by one job for each worker.
void million_small_jobs(benchmark::State& state) {
    constexpr int job_count = 1'000'000;
    const int workers = static_cast<int>(state.range(0));
    JobSystem jobs(workers);
    for (auto _ : state) {
        // The latch opens after exactly a million jobs, so the number of workers must divide that:
        // 8 makers create 125,000 each. With 3 workers only 999,999 would be made, and the wait
        // would never end.
        std::latch done(job_count);
        for (int i = 0; i < workers; i++) {
            auto maker = make_job(jobs, "maker");
            maker->set_task([&, count = job_count / workers] {
                for (int made = 0; made < count; made++) {
                    auto job = make_job(jobs, "small");
                    job->set_task([&done] { done.count_down(); });
                    job->submit();
                }
            });
            maker->submit();
        }
        done.wait();
    }
    state.SetItemsProcessed(state.iterations() * job_count);
}
BENCHMARK(million_small_jobs)->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);

// Must be set before parallel_for becomes Halide's hook, which is a plain function and can't carry
// an object.
JobSystem* loop_jobs = nullptr;

int parallel_for(void* user_context, halide_task_t task, int first, int count, std::uint8_t* closure) {
    return loop_jobs->halide_parallel_for(user_context, task, first, count, closure);
}

/// The same pipeline in turns with our loops and with Halide's own thread pool, both with as many threads as there are
/// processors. The ratio of the medians is what our loops cost.
void pipeline_against_halides_threads(benchmark::State& state) {
    const auto width = static_cast<std::int32_t>(state.range(0));
    // One worker less than there are processors, because the calling thread works on the loops
    // too.
    JobSystem jobs(static_cast<int>(std::thread::hardware_concurrency()) - 1);
    loop_jobs = &jobs;
    HalideBuffer<std::uint16_t, 3> large({width, width, 3});
    HalideBuffer<std::uint16_t, 3> small({width / 2, width / 2, 3});
    large.allocate_host();
    small.allocate_host();
    std::fill_n(large.data(), large.number_of_elements(), std::uint16_t{1000});

    std::vector<double> ours_us;
    std::vector<double> halides_us;
    const auto run = [&](halide_do_par_for_t loop, std::vector<double>& times_us) {
        // Switched before the clock starts, so the switch isn't timed.
        halide_set_custom_do_par_for(loop);
        const auto start = Clock::now();
        if (vantrel_bilinear_resizer_u16(&large, &small) != 0) state.SkipWithError("The pipeline failed");
        times_us.push_back(std::chrono::duration<double, std::micro>(Clock::now() - start).count());
    };
    for (auto _ : state) {
        run(parallel_for, ours_us);
        run(halide_default_do_par_for, halides_us);
    }
    // The job system ends with this function, so Halide must not call parallel_for after it.
    halide_set_custom_do_par_for(halide_default_do_par_for);
    state.counters["ours_us"] = median(ours_us);
    state.counters["halides_us"] = median(halides_us);
    // Above 1, our loops are slower. Calling median again is fine, because it changes only the
    // order.
    state.counters["ratio"] = median(ours_us) / median(halides_us);
}
BENCHMARK(pipeline_against_halides_threads)->Arg(256)->Arg(1024)->Arg(4096)->UseRealTime();

}  // namespace
}  // namespace vantrel::jrs
