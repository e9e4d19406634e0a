#include "vantrel/jrs/JobSystem.h"

#include <stdexcept>

#include "vantrel/common/assertion.h"
#include "vantrel/jrs/detail/Scheduler.h"

namespace vantrel::jrs {

const std::shared_ptr<detail::Scheduler>& detail::scheduler_of(const JobSystem& jobs) { return jobs.scheduler_; }

JobSystem::JobSystem(int worker_count) : scheduler_(std::make_shared<detail::Scheduler>()) {
    if (worker_count < 0) throw std::invalid_argument("worker_count");
    scheduler_->start(worker_count);
}

JobSystem::~JobSystem() { shutdown(); }

void JobSystem::shutdown() { scheduler_->shutdown(); }

void JobSystem::Lock::unlock() {
    const auto submitted = std::move(submitted_);
    submitted_.clear();
    if (!submitted.empty()) jobs_->scheduler_->submit(submitted);
}

void JobSystem::submit(std::shared_ptr<Job> job, Lock& lock) { lock.submitted_.push_back(std::move(job)); }

void JobSystem::dispatch() { scheduler_->dispatch(); }

int JobSystem::create_semaphore(unsigned limit, std::string_view name) {
    return scheduler_->create_semaphore(limit, name);
}

std::shared_ptr<SemaphoreToken> JobSystem::create_semaphore_token(int semaphore_index) {
    return std::make_shared<SemaphoreToken>(scheduler_, scheduler_->semaphore(semaphore_index));
}

void JobSystem::set_gpu_thread(std::thread::id thread) { scheduler_->gpu_thread = thread; }

bool JobSystem::is_gpu_thread() const { return scheduler_->gpu_thread.load() == std::this_thread::get_id(); }

bool JobSystem::has_ready_gpu_jobs() const { return scheduler_->ready_gpu_jobs.load() > 0; }

JobSystem::GpuRun JobSystem::run_gpu_jobs(float weight_budget) { return scheduler_->run_gpu_jobs(weight_budget); }

void JobSystem::set_status_observer(std::function<void(const std::shared_ptr<Job>&, Job::Status)> observer) {
    scheduler_->set_status_observer(std::move(observer));
}

void JobSystem::set_gpu_wake_up(std::function<void()> wake_up) { scheduler_->set_gpu_wake_up(std::move(wake_up)); }

void JobSystem::start_halide_device_worker() { scheduler_->start_halide_device_worker(); }

int JobSystem::halide_parallel_for(void* user_context, LoopTask task, int first, int count, std::uint8_t* closure) {
    return scheduler_->parallel_for(user_context, task, first, count, closure);
}

std::atomic<std::uint32_t>& JobSystem::active_parallel_loops() { return scheduler_->active_parallel_loops; }

int JobSystem::worker_count() const { return scheduler_->worker_count(); }

void JobSystem::dump(bool debug) const { scheduler_->dump(debug); }

SemaphoreToken::SemaphoreToken(std::shared_ptr<detail::Scheduler> scheduler,
                               std::shared_ptr<detail::Semaphore> semaphore)
    : scheduler_(std::move(scheduler)), semaphore_(std::move(semaphore)) {}

SemaphoreToken::~SemaphoreToken() {
    if (is_taken()) scheduler_->give_back_place(*semaphore_);
}

int SemaphoreToken::semaphore_index() const { return semaphore_->index; }

unsigned SemaphoreToken::semaphore_count() const { return semaphore_->taken.load(std::memory_order_relaxed); }

}  // namespace vantrel::jrs
