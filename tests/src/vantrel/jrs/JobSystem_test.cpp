/*
 * Puts the job system into situations where jobs compete for threads, semaphore places, gates and
 * GPU time, and checks which of them run, wait or get cancelled. Latches, promises and closed
 * gates hold jobs in a known state while a test looks at the others. GPU jobs need a thread that
 * calls run_gpu_jobs, so a test that waits for them must keep calling it. The last tests shut the
 * system down at odd moments and run random graphs of jobs, with counters for what must not
 * happen.
 */
#include "vantrel/jrs/JobSystem.h"

#include <gtest/gtest.h>

#include <future>
#include <latch>
#include <numeric>
#include <random>

#include "vantrel/common/log.h"

namespace vantrel::jrs {
namespace {

using namespace std::chrono_literals;

/// Thousands of jobs fail on purpose here.
const bool is_quiet = (log::jrs().set_level(spdlog::level::off), true);

/// Runs GPU jobs on this thread until `done`.
template <typename Done>
void pump_gpu_jobs(JobSystem& jobs, Done done) {
    // Has no time limit of its own. A caller whose condition might never come true must put a
    // deadline into `done`.
    while (!done()) {
        if (jobs.run_gpu_jobs(1.0F).count == 0) std::this_thread::yield();
    }
}

std::shared_ptr<Job> simple_job(JobSystem& jobs, std::string name, std::function<void()> body) {
    auto job = make_job(jobs, std::move(name));
    job->set_task(std::move(body));
    return job;
}

// A place belongs to a token and not to a job. Both jobs of the first token run side by side in
// the only place, and the second token gets it when the first token is gone, not when its jobs are
// done.
TEST(JobSystem, gives_the_semaphores_places_to_tokens) {
    JobSystem jobs(4);
    const int semaphore = jobs.create_semaphore(1, "semaphore photos");
    auto first = jobs.create_semaphore_token(semaphore);
    auto second = jobs.create_semaphore_token(semaphore);

    // Opens only when both jobs are inside at once. If the jobs of a token ran one after the
    // other, the test would hang here.
    std::latch two_ride_on_first(2);
    std::latch first_done(2);
    std::atomic<bool> second_ran = false;
    const auto submit_with = [&](const auto& token, auto body) {
        auto job = simple_job(jobs, "job", body);
        job->semaphore_token = token;
        job->submit();
    };
    for (int i = 0; i < 2; i++) {
        submit_with(first, [&] {
            two_ride_on_first.arrive_and_wait();  // Both jobs of the token run at the same time.
            first_done.count_down();
        });
    }
    first_done.wait();
    EXPECT_EQ(first->semaphore_count(), 1U);
    std::latch second_done(1);
    submit_with(second, [&] {
        second_ran = true;
        second_done.count_down();
    });
    // From here on, the submitted job alone keeps the second token.
    second.reset();
    // Gives a job that starts too early the time to show itself. A slow machine can't make this
    // check fail wrongly.
    std::this_thread::sleep_for(20ms);
    EXPECT_FALSE(second_ran) << "the first token still has the only place";
    first.reset();
    second_done.wait();
}

// The first job blocks the only worker and has the only place of the semaphore. The second can run
// only if the job system makes up for both, and worker_count must still say 1 afterwards.
TEST(JobSystem, a_job_that_waits_for_a_dead_drive_holds_up_no_other) {
    JobSystem jobs(1);
    const int semaphore = jobs.create_semaphore(1, "photos");
    std::latch drive_answers(1);
    std::promise<void> other_ran;
    const auto submit = [&](std::string name, std::function<void()> body) {
        const auto job = simple_job(jobs, std::move(name), std::move(body));
        job->semaphore_token = jobs.create_semaphore_token(semaphore);
        job->submit();
    };
    submit("read a dead drive", [&] { drive_answers.wait(); });
    submit("read another one", [&] { other_ran.set_value(); });
    EXPECT_EQ(other_ran.get_future().wait_for(30s), std::future_status::ready);
    EXPECT_EQ(jobs.worker_count(), 1);
    // Lets the first job end, which would otherwise still wait for a latch that goes away with
    // this function.
    drive_answers.count_down();
}

// Unlike the job with the dead drive, this one keeps waking up for a moment. The other must get
// its turn all the same, before the first has ended.
TEST(JobSystem, jobs_that_a_slow_drive_makes_wait_hold_up_no_other) {
    JobSystem jobs(1);
    std::atomic<bool> is_read = false;
    std::promise<void> other_ran;
    simple_job(jobs, "read a slow drive", [&] {
        // Each piece that comes takes the thread a moment.
        while (!is_read) std::this_thread::sleep_for(20ms);
    })->submit();
    simple_job(jobs, "read another one", [&] { other_ran.set_value(); })->submit();
    EXPECT_EQ(other_ran.get_future().wait_for(30s), std::future_status::ready);
    is_read = true;
}

TEST(JobSystem, holds_jobs_behind_a_closed_gate) {
    JobSystem jobs(1);
    std::atomic<bool> paused = true;
    std::atomic<bool> ran = false;
    auto job = simple_job(jobs, "gated", [&] {
        ran = true;
        ran.notify_all();
    });
    // The job keeps a pointer to the flag, which is true while the gate is closed, so the flag
    // must live until the job is over.
    job->gate = &paused;
    job->submit();
    std::latch other_ran(1);
    simple_job(jobs, "other", [&] { other_ran.count_down(); })->submit();
    // The later job has passed the gated one on the same worker, so that worker was free to run it
    // and didn't.
    other_ran.wait();
    EXPECT_FALSE(ran);
    // Nobody tells the job system that the gate is open: it has to look by itself.
    paused = false;
    ran.wait(false);
}

TEST(JobSystem, sleeping_workers_wake_up_for_what_was_behind_a_gate) {
    JobSystem jobs(4);
    std::atomic<bool> paused = true;
    const auto gated_job = [&](std::function<void()> body) {
        auto job = simple_job(jobs, "gated", std::move(body));
        job->gate = &paused;
        job->priority = 1;
        return job;
    };
    // Opens only if three workers are in it together, so it's not enough that the open gate gets
    // one of them going.
    std::latch side_by_side(3);
    std::latch done(3);
    for (int i = 0; i < 3; i++) {
        gated_job([&] {
            side_by_side.arrive_and_wait();
            done.count_down();
        })->submit();
    }
    // Time for the workers to fall asleep with nothing but gated jobs at hand.
    std::this_thread::sleep_for(20ms);
    paused = false;
    done.wait();

    // The worker that finds the gate closed then runs a job that waits for the gated one. So another worker must look
    // at the gate again.
    std::this_thread::sleep_for(20ms);
    paused = true;
    std::latch gated_ran(1);
    std::latch others_ended(2);
    std::atomic<int> begun = 0;
    {
        // One lock for all three, so that no worker can see the gated job before the others are
        // there.
        auto lock = jobs.lock();
        jobs.submit(gated_job([&] { gated_ran.count_down(); }), lock);
        for (int i = 0; i < 2; i++) {
            auto other = simple_job(jobs, "other", [&] {
                begun++;
                gated_ran.wait();
                others_ended.count_down();
            });
            jobs.submit(std::move(other), lock);
        }
    }
    while (begun < 2) std::this_thread::yield();
    // Two of the four workers now wait for the gated job. One of the other two must find it
    // without being told, or others_ended never opens.
    paused = false;
    others_ended.wait();
}

TEST(JobSystem, runs_gpu_jobs_within_the_budget) {
    // Without workers, only the calls to run_gpu_jobs below run anything.
    JobSystem jobs(0);
    jobs.set_gpu_thread();
    std::atomic<int> woken = 0;
    jobs.set_gpu_wake_up([&] { woken++; });
    const auto submit_gpu = [&](float weight, int priority) {
        auto job = simple_job(jobs, "gpu", [] {});
        job->kind = Job::Kind::GPU;
        job->weight = weight;
        job->priority = priority;
        job->submit();
    };
    EXPECT_EQ(jobs.run_gpu_jobs(1.0F).count, 0);
    // The GPU thread needs no wake-up for its own jobs. The next job comes from another thread and
    // must cause exactly one.
    submit_gpu(0.25F, 1);
    EXPECT_EQ(woken, 0);
    std::thread([&] { submit_gpu(7.0F, 2); }).join();
    EXPECT_EQ(woken, 1);

    // The job with weight 7 comes first by its priority and doesn't fit. It ends the run, and the
    // job of 0.25 behind it isn't taken in its stead, although it would fit.
    const auto too_heavy = jobs.run_gpu_jobs(0.5F);
    EXPECT_EQ(too_heavy.count, 0);
    EXPECT_TRUE(too_heavy.stopped_for_weight);
    // The weight of 7 counts as 1, so the heavy job uses up the whole budget, and the light one is
    // left for the next call.
    EXPECT_EQ(jobs.run_gpu_jobs(1.0F).weight, 1.0F) << "no job weighs more than a whole frame";
    EXPECT_EQ(jobs.run_gpu_jobs(0.5F).weight, 0.25F);
    EXPECT_FALSE(jobs.has_ready_gpu_jobs());
}

// Urgent jobs submit themselves again and again, so the starved one with its lower priority may
// never get a turn. Once nobody wants its product, its task and the memory held there must go
// nevertheless.
TEST(JobSystem, frees_what_is_not_wanted_although_urgent_jobs_never_end) {
    for (const auto kind : {Job::Kind::HALIDE, Job::Kind::GPU}) {
        JobSystem jobs(1);
        jobs.set_gpu_thread();
        auto memory = std::make_shared<int>();
        const std::weak_ptr<int> is_held = memory;
        std::function<void()> keep_busy = [&] {
            auto job = simple_job(jobs, "urgent", keep_busy);
            job->kind = kind;
            job->priority = 2;
            job->submit();
        };
        keep_busy();

        auto product = make_resource<Signal>(jobs, "product");
        auto job = make_job(jobs, "starved");
        job->kind = kind;
        job->priority = 1;
        job->set_products(product);
        // The task becomes the only owner of the memory, so is_held expires when the task is
        // destroyed.
        job->set_task([held = std::move(memory)](ResRef<Signal>& signal) { signal.produce(); });
        job->submit();
        product.reset();
        // The urgent jobs never run out, so without a deadline a failure would become an endless
        // loop.
        const auto give_up = std::chrono::steady_clock::now() + 30s;
        pump_gpu_jobs(jobs, [&] { return is_held.expired() || std::chrono::steady_clock::now() > give_up; });
        EXPECT_TRUE(is_held.expired());
        // Must come before keep_busy is destroyed, because the urgent jobs refer to it.
        jobs.shutdown();
    }
}

// A loop that counts how often each index runs. run passes the object itself as the closure and
// body turns it back, so it must stay in place until run returns. With a nested_count, each index
// runs an inner loop of that length.
struct Sum {
    JobSystem& jobs;
    // Atomic, because several threads may count at once. The size is also the largest count that
    // run may get.
    std::vector<std::atomic<int>> runs = std::vector<std::atomic<int>>(1000);
    int nested_count = 0;
    int failing_index = -1;

    static int body(void*, int index, std::uint8_t* closure) {
        auto& sum = *reinterpret_cast<Sum*>(closure);
        sum.runs[static_cast<std::size_t>(index)]++;
        if (index == sum.failing_index) return -5;
        if (sum.nested_count == 0) return 0;
        // The inner object has no nested_count, so the nesting ends after one level.
        Sum inner{.jobs = sum.jobs};
        const int result = inner.run(sum.nested_count);
        // An inner loop that reports success but skipped or repeated an index changes the total,
        // and then fails the outer loop with -1.
        return result != 0 || inner.total() != sum.nested_count ? -1 : 0;
    }
    int run(int count) {
        return jobs.halide_parallel_for(nullptr, body, 0, count, reinterpret_cast<std::uint8_t*>(this));
    }
    int total() const {
        return std::accumulate(runs.begin(), runs.end(), 0, [](int sum, const auto& count) { return sum + count; });
    }
};

TEST(JobSystem, runs_every_index_of_a_loop_once) {
    for (const int workers : {0, 1, 7}) {
        JobSystem jobs(workers);
        for (const int count : {0, 1, 2, 100, 1000}) {
            Sum sum{.jobs = jobs};
            EXPECT_EQ(sum.run(count), 0);
            // Looks at all 1000 counters, so that a run beyond the end of the loop shows too.
            for (std::size_t i = 0; i < sum.runs.size(); i++)
                EXPECT_EQ(sum.runs[i], static_cast<int>(i) < count ? 1 : 0);
        }
        Sum nested{.jobs = jobs, .nested_count = 50};
        EXPECT_EQ(nested.run(50), 0);

        Sum failing{.jobs = jobs, .failing_index = 30};
        // The result of the one failing index becomes the result of the whole loop.
        EXPECT_EQ(failing.run(100), -5);

        // Loops also work within jobs that keep all workers busy.
        std::latch done(workers);
        for (int i = 0; i < workers; i++) {
            simple_job(jobs, "loops", [&] {
                Sum sum{.jobs = jobs, .nested_count = 3};
                EXPECT_EQ(sum.run(100), 0);
                done.count_down();
            })->submit();
        }
        // Without workers the latch starts at 0, and this returns at once.
        done.wait();
    }
}

TEST(JobSystem, ends_at_any_time) {
    for (int round = 0; round < 200; round++) {
        // The gate, the token and the resource stand before the job system, so they are destroyed
        // after it.
        std::atomic<bool> paused = true;
        std::shared_ptr<SemaphoreToken> token;
        ResRef<int> from_gpu;
        JobSystem jobs(round % 3);
        jobs.set_gpu_thread();
        token = jobs.create_semaphore_token(jobs.create_semaphore(1, "one"));
        auto never_produced = make_resource<int>(jobs, "never produced");
        from_gpu = make_resource<int>(jobs, "from GPU");

        auto gated = simple_job(jobs, "gated", [] {});
        gated->gate = &paused;
        gated->semaphore_token = token;
        gated->submit();

        // This test never calls run_gpu_jobs, so the product can only end with an error.
        auto gpu = make_job(jobs, "gpu");
        gpu->kind = Job::Kind::GPU;
        gpu->set_products(from_gpu);
        gpu->set_task([](ResRef<int>& product) { product.produce(1); });
        gpu->submit();

        // Waits for a job that only the thread which shuts down could run.
        simple_job(jobs, "waits", [from_gpu] { from_gpu.wait(); })->submit();

        auto starved = make_job(jobs, "starved");
        starved->set_dependencies(never_produced);
        // The task holds its own job, so the two keep each other alive until the task is dropped.
        starved->set_task([starved](const int&) {});
        starved->submit();

        // Each job submits the next.
        struct Chain {
            static void submit(JobSystem& system) {
                simple_job(system, "chain", [&system] { submit(system); })->submit();
            }
        };
        // The chain has no end, so shutdown can't just wait until there is nothing left to run.
        Chain::submit(jobs);
        // Every other round offers the workers a moment to begin. The rest shut down straight
        // away.
        if (round % 2 == 0) std::this_thread::yield();
        jobs.shutdown();
        EXPECT_TRUE(from_gpu.has_error());
        EXPECT_EQ(starved->status(), Job::Status::CANCELLED);
    }
}

// After shutdown, submit itself cancels the job: the status is checked without any waiting. The
// product gets an error, so that nobody waits for it in vain.
TEST(JobSystem, cancels_what_comes_after_its_end) {
    JobSystem jobs(1);
    jobs.shutdown();
    const auto never_produced = make_resource<int>(jobs, "never produced");
    const auto product = make_resource<int>(jobs, "product");
    auto job = make_job(jobs, "late");
    job->set_dependencies(never_produced);
    job->set_products(product);
    job->set_task([](const int&, ResRef<int>&) {});
    job->submit();
    EXPECT_EQ(job->status(), Job::Status::CANCELLED);
    EXPECT_TRUE(product.has_error());
}

/// Random graphs of jobs of all kinds, whose products are produced, forgotten, handed over or dropped.
class Stress {
public:
    // The seed fixes the random choices, but not how the threads take turns.
    Stress(unsigned seed, int workers) : random_(seed), jobs_(workers) {
        jobs_.set_gpu_thread();
        semaphore_ = jobs_.create_semaphore(places, "places");
        jobs_.set_status_observer([this](const std::shared_ptr<Job>&, Job::Status status) {
            // Counts on the order of the enum: the states in which a job is over begin with
            // SUCCESS.
            if (status >= Job::Status::SUCCESS) ended_++;
        });
    }

    // Adds jobs while it opens and closes the gate, runs some GPU jobs and forgets some products.
    // Then it leaves the gate open, waits for the end of all jobs and looks at the counters.
    void run(int count) {
        for (int i = 0; i < count; i++) {
            add_job();
            if (chance(10)) paused_ = !paused_;
            if (chance(20)) jobs_.run_gpu_jobs(1.0F);
            // Leaves an empty entry behind, which add_job passes over.
            if (chance(30) && !resources_.empty()) resources_[below(resources_.size())].ref.reset();
        }
        paused_ = false;
        // A launcher counts in submitted_, and the job that it submits in launched_. The launcher
        // raises launched_ before it ends itself, so the sum can't be reached while that job is
        // still to come.
        pump_gpu_jobs(jobs_, [&] { return ended_ == submitted_ + launched_; });
        for (const Resource& resource : resources_) {
            EXPECT_TRUE(!resource.ref.is_valid() || resource.ref.is_ready());
        }
        EXPECT_EQ(ran_twice_, 0);
        EXPECT_EQ(ran_too_early_, 0);
        EXPECT_LE(most_holders_, places);
        resources_.clear();
        // No reference is left, so a value that still lives has leaked.
        EXPECT_EQ(living_values, 0);
    }

private:
    static constexpr int places = 2;
    static inline std::atomic<int> living_values = 0;

    struct Value {
        Value() { living_values++; }
        // Counts as a new value, since the one moved from is still destroyed and counted down on
        // its own.
        Value(Value&&) noexcept : Value() {}
        ~Value() { living_values--; }
    };
    struct Resource {
        ResRef<Value> ref;
    };
    /// Counts one token that has a place: from the beginning of its first job until shortly before the place is free.
    struct Holder {
        explicit Holder(Stress& stress) : stress_(stress) {}
        ~Holder() {
            if (begun) stress_.holders_--;
        }
        void begin() {
            // The jobs of a token share the holder, and only the first to begin counts it.
            if (begun.exchange(true)) return;
            const int holders = ++stress_.holders_;
            int most = stress_.most_holders_;
            // A failed exchange puts the current maximum into `most`, so the loop ends once
            // another thread has stored as much or more.
            while (holders > most && !stress_.most_holders_.compare_exchange_weak(most, holders)) {
            }
        }
        Stress& stress_;
        std::atomic<bool> begun = false;
    };

    // Needs a limit of at least 1, because 0 - 1 would wrap round. That's why the callers look for
    // an empty list first.
    std::size_t below(std::size_t limit) { return std::uniform_int_distribution<std::size_t>(0, limit - 1)(random_); }
    bool chance(std::size_t percent) { return below(100) < percent; }

    void add_job() {
        auto product = make_resource<Value>(jobs_, "value");
        auto job = make_job(jobs_, "job");
        job->set_products(product);
        const auto kind = below(10);
        // Of ten numbers, 0 to 5 give CPU, 6 and 7 HALIDE, 8 and 9 GPU.
        job->kind = kind < 6 ? Job::Kind::CPU : kind < 8 ? Job::Kind::HALIDE : Job::Kind::GPU;
        if (chance(20)) job->weight = 0;
        if (chance(10)) job->gate = &paused_;
        if (chance(50)) job->priority = static_cast<int>(below(5));
        std::shared_ptr<Holder> holder;
        if (job->kind == Job::Kind::CPU && chance(30)) {
            // About half of these jobs join the token of earlier ones, and the others begin a new
            // one.
            if (!token_ || chance(50)) {
                // The holder ends before its token does, so that it never counts longer than the place is taken.
                holder_.reset();
                token_ = jobs_.create_semaphore_token(semaphore_);
                holder_ = std::make_shared<Holder>(*this);
            }
            job->semaphore_token = token_;
            holder = holder_;
            // Lets go of the token early, so that only jobs still hold it and the next such job
            // must make another.
            if (chance(50)) {
                holder_.reset();
                token_.reset();
            }
        }
        std::vector<ResRef<Value>> required;
        // If a job held a place while it waited for one that still needs a place, both could wait for ever.
        for (int i = 0; i < 3 && !resources_.empty() && !holder; i++) {
            const auto& dependency = resources_[below(resources_.size())].ref;
            // A forgotten product uses up its turn, so a job gets between none and three
            // dependencies, and may get the same one twice.
            if (!dependency.is_valid()) continue;
            job->add_dependency(dependency);
            required.push_back(dependency);
        }
        // 7 returns FAILED and 8 throws. All others produce a value, and 9 does so through a
        // launcher.
        const auto outcome = below(10);
        const bool hands_over = outcome == 9;
        job->set_task([this, outcome, holder = std::move(holder), required = std::move(required),
                       runs = std::make_unique<int>(0)](ResRef<Value>& made) {
            if (holder) holder->begin();
            // The counter belongs to this one task, so a second run would find a 1 in it.
            if (++*runs > 1) ran_twice_++;
            for (const auto& dependency : required) {
                if (!dependency.is_ready() || dependency.has_error()) ran_too_early_++;
            }
            if (outcome == 8) throw std::runtime_error("no luck");
            if (outcome == 7) return Job::Status::FAILED;
            made.produce(Value());
            return Job::Status::SUCCESS;
        });
        if (hands_over) {
            auto launcher = make_job(jobs_, "launcher");
            launcher->set_products(product);
            // The launcher ends without producing anything and passes its product on. Jobs that
            // depend on it must go on waiting until the second job has produced it.
            launcher->set_task([this, job](ResRef<Value>& made) {
                launched_++;
                job->set_products(made);
                job->submit();
            });
            job = std::move(launcher);
        }
        // Counted before submit, because a worker may end the job at once.
        submitted_++;
        job->submit();
        resources_.push_back({std::move(product)});
    }

    std::mt19937 random_;
    std::atomic<bool> paused_ = false;
    std::atomic<int> ended_ = 0;
    std::atomic<int> submitted_ = 0;
    std::atomic<int> launched_ = 0;
    std::atomic<int> holders_ = 0;
    std::atomic<int> most_holders_ = 0;
    std::atomic<int> ran_twice_ = 0;
    std::atomic<int> ran_too_early_ = 0;
    std::vector<Resource> resources_;
    std::shared_ptr<SemaphoreToken> token_;
    std::shared_ptr<Holder> holder_;
    int semaphore_ = 0;
    // The last member, so it's destroyed first, while the gate and the counters that its jobs use
    // still exist.
    JobSystem jobs_;
};

TEST(JobSystem, keeps_its_promises_under_stress) {
    for (const int workers : {1, 8}) {
        for (unsigned seed = 1; seed <= 3; seed++) {
            SCOPED_TRACE(fmt::format("{} workers, seed {}", workers, seed));
            // living_values is shared by all objects of the class, so each run must bring it back
            // to 0 before the next one counts.
            Stress(seed, workers).run(3000);
        }
    }
}

}  // namespace
}  // namespace vantrel::jrs
