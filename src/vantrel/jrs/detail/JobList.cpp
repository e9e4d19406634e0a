#include "vantrel/jrs/detail/JobList.h"

namespace vantrel::jrs::detail {

Job* JobList::next_of(const Job& job) { return job.next_; }

void JobList::push_back(std::shared_ptr<Job> job) {
    Job& added = *job;
    added.self_ = std::move(job);
    added.previous_ = last_;
    added.next_ = nullptr;
    (last_ ? last_->next_ : first_) = &added;
    last_ = &added;
    size_++;
}

std::shared_ptr<Job> JobList::pop_front() { return first_ ? remove(*first_) : nullptr; }

std::shared_ptr<Job> JobList::remove(Job& job) {
    (job.previous_ ? job.previous_->next_ : first_) = job.next_;
    (job.next_ ? job.next_->previous_ : last_) = job.previous_;
    job.previous_ = job.next_ = nullptr;
    size_--;
    return std::move(job.self_);
}

void JobList::append(JobList&& other) {
    if (other.empty()) return;
    (last_ ? last_->next_ : first_) = other.first_;
    other.first_->previous_ = last_;
    last_ = other.last_;
    size_ += other.size_;
    other.first_ = other.last_ = nullptr;
    other.size_ = 0;
}

void ReadyQueue::push(std::shared_ptr<Job> job) {
    const std::int32_t priority = job->queued_priority_;
    auto found = by_priority_.find(priority);
    if (found == by_priority_.end()) {
        if (spare_) {
            spare_.key() = priority;
            found = by_priority_.insert(std::move(spare_)).position;
        } else {
            found = by_priority_.try_emplace(priority).first;
        }
    }
    found->second.push_back(std::move(job));
    size_++;
}

std::shared_ptr<Job> ReadyQueue::pop() {
    if (by_priority_.empty()) return nullptr;
    const auto most_urgent = by_priority_.begin();
    auto job = most_urgent->second.pop_front();
    if (most_urgent->second.empty()) spare_ = by_priority_.extract(most_urgent);
    size_--;
    return job;
}

const Job* ReadyQueue::top() const {
    const Job* first = nullptr;
    if (!by_priority_.empty()) first = by_priority_.begin()->second.front();
    return first;
}

void ReadyQueue::take_all(JobList& target) {
    for (auto& [priority, jobs] : by_priority_) target.append(std::move(jobs));
    by_priority_.clear();
    size_ = 0;
}

}  // namespace vantrel::jrs::detail
