#include "vantrel/jrs/Job.h"

#include <gtest/gtest.h>

#include <latch>

#include "vantrel/jrs/JobSystem.h"

namespace vantrel::jrs {
namespace {

using Status = Job::Status;

/// Notes the final status of every job.
class JobTest : public testing::Test {
protected:
    JobTest() {
        jobs.set_status_observer([this](const std::shared_ptr<Job>& job, Status status) {
            if (status < Status::SUCCESS) return;
            std::lock_guard lock(mutex_);
            ended_.emplace_back(job->name, status);
            changed_.notify_all();
        });
    }

    Status wait_for_end(const std::string& name) {
        std::unique_lock lock(mutex_);
        while (true) {
            for (const auto& [ended, status] : ended_) {
                if (ended == name) return status;
            }
            changed_.wait(lock);
        }
    }

    ResRef<int> failed_resource(const char* message) {
        auto ref = make_resource<int>(jobs, "failed");
        ref.set_failed(Error{.context = "test", .message = message});
        return ref;
    }

    ResRef<int> produced_resource(int value) {
        auto ref = make_resource<int>(jobs, "produced");
        ref.produce(value);
        return ref;
    }

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<std::pair<std::string, Status>> ended_;

protected:
    JobSystem jobs{2};
};

TEST_F(JobTest, ends_as_its_task_products_and_dependencies_demand) {
    struct Case {
        const char* name;
        /// Completes the job, which already has both products.
        std::function<void(Job&, ResRef<int>& first, ResRef<int>& second)> fill;
        Status status;
        /// What the second product ends with: an error's message, or empty for the value 7.
        std::string error;
    };
    const auto produce_both = [](ResRef<int>& first, ResRef<int>& second) {
        first.produce(1);
        second.produce(7);
    };
    const Case cases[] = {
        {"all produced", [&](Job& job, auto&, auto&) { job.set_task(produce_both); }, Status::SUCCESS, ""},
        {"product dropped before it ran",
         [&](Job& job, auto& first, auto&) {
             job.set_task(produce_both);
             first.reset();
         },
         Status::CANCELLED, "not all products locked"},
        {"required dependency failed",
         [&](Job& job, auto&, auto&) {
             job.set_dependencies(failed_resource("no such file"));
             job.set_task([&](const int&, ResRef<int>& first, ResRef<int>& second) { produce_both(first, second); });
         },
         Status::FAILED, "no such file"},
        {"dependency that the task does not take failed",
         [&](Job& job, auto&, auto&) {
             job.add_dependency(failed_resource("no such file"));
             job.set_task(produce_both);
         },
         Status::FAILED, "no such file"},
        {"optional dependency failed",
         [&](Job& job, auto&, auto&) {
             job.set_dependencies(produced_resource(3), optional(failed_resource("no such file")));
             job.set_task([](const int& three, const Result<int*>& none, ResRef<int>& first, ResRef<int>& second) {
                 first.produce(0);
                 second.produce(three + (none ? 0 : 4));
             });
         },
         Status::SUCCESS, ""},
        {"dependency taken over",
         [&](Job& job, auto&, auto&) {
             const auto seven = make_resource<std::unique_ptr<int>>(jobs, "seven");
             seven.produce(std::make_unique<int>(7));
             job.set_dependencies(seven);
             job.set_task([](std::unique_ptr<int>& value, ResRef<int>& first, ResRef<int>& second) {
                 const auto taken = std::move(value);
                 first.produce(value ? *value : 0);
                 second.produce(*taken);
             });
         },
         Status::SUCCESS, ""},
        {"product forgotten",
         [](Job& job, auto&, auto&) { job.set_task([](ResRef<int>& first, ResRef<int>&) { first.produce(1); }); },
         Status::FAILED, "job did not produce product"},
        {"task failed",
         [](Job& job, auto&, auto&) { job.set_task([](ResRef<int>&, ResRef<int>&) { return Status::FAILED; }); },
         Status::FAILED, "job did not produce product"},
        {"task failed after giving its own reason",
         [](Job& job, auto&, auto&) {
             job.set_task([](ResRef<int>&, ResRef<int>& second) {
                 second.set_failed(Error{.message = "damaged"});
                 return Status::FAILED;
             });
         },
         Status::FAILED, "damaged"},
        {"exception",
         [](Job& job, auto&, auto&) {
             job.set_task([](ResRef<int>&, ResRef<int>&) { throw std::runtime_error("out of luck"); });
         },
         Status::FAILED, "out of luck"},
        {"no memory",
         [](Job& job, auto&, auto&) { job.set_task([](ResRef<int>&, ResRef<int>&) { throw std::bad_alloc(); }); },
         Status::FAILED, "There is not enough memory."},
        {"exception with an error",
         [](Job& job, auto&, auto&) { job.set_task([](ResRef<int>&, ResRef<int>&) { check_pipeline(-28); }); },
         Status::FAILED, "An image pipeline has failed"},
        {"product handed to another job",
         [this](Job& job, auto&, auto&) {
             job.set_task([this](ResRef<int>& first, ResRef<int>& second) {
                 first.produce(1);
                 auto next = make_job(jobs, "next");
                 next->set_products(second);
                 next->set_task([](ResRef<int>& handed_over) { handed_over.produce(7); });
                 next->submit();
             });
         },
         Status::SUCCESS, ""},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        auto first = make_resource<int>(jobs, "first");
        auto second = make_resource<int>(jobs, "second");
        auto job = make_job(jobs, c.name);
        job->set_products(first, second);
        c.fill(*job, first, second);
        job->submit();
        EXPECT_EQ(wait_for_end(c.name), c.status);
        second.wait();
        const auto result = second.result();
        EXPECT_EQ(result ? "" : result.error().message, c.error);
        EXPECT_EQ(result ? **result : 7, 7);
        // With this error code, cancelled work isn't logged as an error.
        EXPECT_EQ(!result && result.error().system_error == std::errc::operation_canceled,
                  c.status == Status::CANCELLED);
    }
}

TEST_F(JobTest, releases_what_it_holds_when_it_has_ended) {
    auto held = std::make_shared<int>(0);
    const std::weak_ptr<int> watched = held;
    auto job = make_job(jobs, "holds itself");
    job->priority_function = [held] { return *held; };
    job->set_task([job, held = std::move(held)] {});
    job->submit();
    wait_for_end("holds itself");
    EXPECT_TRUE(watched.expired());
}

TEST_F(JobTest, cancels_what_only_served_a_dropped_product) {
    std::atomic<bool> paused = true;
    auto source = make_resource<int>(jobs, "source");
    auto load = make_job(jobs, "load");
    load->gate = &paused;
    load->set_products(source);
    load->set_task([](ResRef<int>& product) { product.produce(1); });
    load->submit();
    std::vector<ResRef<int>> levels{source};
    source.reset();
    for (const char* name : {"halve", "quarter"}) {
        auto level = make_resource<int>(jobs, name);
        auto job = make_job(jobs, name);
        job->set_dependencies(levels.back());
        job->set_products(level);
        job->set_task([](const int& larger, ResRef<int>& product) { product.produce(larger + 1); });
        job->submit();
        levels = {std::move(level)};
    }
    levels.clear();
    for (const char* name : {"load", "halve", "quarter"}) EXPECT_EQ(wait_for_end(name), Status::CANCELLED);
}

TEST_F(JobTest, runs_the_most_urgent_first_and_equals_in_order) {
    JobSystem one_worker(1);
    std::latch may_start(1);
    std::latch all_done(5);
    auto blocker = make_job(one_worker, "blocker");
    blocker->set_task([&] { may_start.wait(); });
    blocker->submit();
    std::string order;
    {
        auto batch = one_worker.lock();
        const auto add = [&](char letter, std::optional<int> priority, std::function<int()> function) {
            auto job = make_job(one_worker, std::string(1, letter));
            job->priority = priority;
            job->priority_function = std::move(function);
            job->set_task([&, letter] {
                order += letter;
                all_done.count_down();
            });
            one_worker.submit(std::move(job), batch);
        };
        add('d', {}, {});
        add('b', 100, [] { return 9999; });
        add('c', {}, [] { return 100; });
        add('a', 2147483647, {});
        add('e', -9999999, {});
    }
    may_start.count_down();
    all_done.wait();
    EXPECT_EQ(order, "abcde");
}

TEST_F(JobTest, runs_first_what_has_become_urgent_while_it_waited) {
    JobSystem one_worker(1);
    std::latch blocked(1), may_start(1), all_done(3);
    auto blocker = make_job(one_worker, "blocker");
    blocker->set_task([&] {
        blocked.count_down();
        may_start.wait();
    });
    blocker->submit();
    blocked.wait();
    std::atomic<int> urgency_of_last = 0;
    std::string order;
    for (const char letter : {'a', 'b', 'c'}) {
        auto job = make_job(one_worker, std::string(1, letter));
        job->priority_function = [&, letter] { return letter == 'c' ? urgency_of_last.load() : 1; };
        job->set_task([&, letter] {
            order += letter;
            all_done.count_down();
        });
        job->submit();
    }
    urgency_of_last = 2;
    may_start.count_down();
    all_done.wait();
    EXPECT_EQ(order, "cab");
}

TEST_F(JobTest, micro_job_runs_on_the_releasing_thread_after_its_task) {
    auto ready = make_resource<Signal>(jobs, "ready");
    std::thread::id ran_on;
    bool inside_task = false;
    bool ran_inside_task = false;
    auto micro = make_job(jobs, "micro");
    micro->weight = 0;
    micro->set_dependencies(ready);
    micro->set_task([&](const Signal&) {
        ran_on = std::this_thread::get_id();
        ran_inside_task = inside_task;
    });
    micro->submit();

    std::thread::id produced_on;
    auto job = make_job(jobs, "producer");
    job->set_task([&] {
        inside_task = true;
        produced_on = std::this_thread::get_id();
        ready.produce();
        inside_task = false;
    });
    job->submit();
    wait_for_end("micro");
    EXPECT_EQ(ran_on, produced_on);
    EXPECT_FALSE(ran_inside_task);
}

TEST_F(JobTest, calls_with_what_a_worker_has_made_or_why_not) {
    jobs.set_gpu_thread();
    const auto made = make_on_worker(jobs, 0, "make number", "number", [] { return 7; });
    made.wait();
    std::vector<std::string> calls;
    const auto note = [&](const Result<int*>& result) {
        calls.push_back(result ? std::to_string(**result) : result.error().message);
    };
    call_when_ready(jobs, {}, "use number", made, note);
    call_when_ready(jobs, {}, "miss number", failed_resource("no number"), note);
    const auto held = call_while_held(jobs, {}, "use number while held", made, note);
    static_cast<void>(call_while_held(jobs, {}, "use number in vain", made, note));
    while (jobs.run_gpu_jobs(1.0F).count > 0) continue;
    EXPECT_EQ(calls, (std::vector<std::string>{"7", "no number", "7"}));
    EXPECT_TRUE(held.is_ready());
}

TEST(JobDeathTest, refuses_a_job_that_cannot_work) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    JobSystem jobs(0);
    const auto number = make_resource<int>(jobs, "number");
    const struct {
        const char* description;
        std::function<void(Job&)> fill;
    } cases[] = {
        {"Job does not have a task set.", [](Job&) {}},
        {"No dependency pack set.", [](Job& job) { job.set_task([](const int&) {}); }},
        {"No dependency pack set.",
         [&](Job& job) {
             job.set_dependencies(number);
             job.set_task([](const float&) {});
         }},
        {"No product pack set.", [](Job& job) { job.set_task([](ResRef<int>&) {}); }},
        {"Not a simple task.",
         [&](Job& job) {
             job.set_products(number);
             job.set_task([] {});
         }},
        {"resource defined", [](Job& job) { job.set_dependencies(ResRef<int>()); }},
        {"Resource not valid", [](Job& job) { job.add_dependency(ResRef<int>()); }},
    };
    for (const auto& c : cases) {
        EXPECT_DEATH(
            {
                auto job = make_job(jobs, "broken");
                c.fill(*job);
                job->submit();
            },
            c.description);
    }
}

}  // namespace
}  // namespace vantrel::jrs
