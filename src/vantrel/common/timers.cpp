#include "vantrel/common/timers.h"

#include <fmt/format.h>

#include <mutex>

#include "vantrel/common/log.h"

namespace vantrel {
namespace {

/// One lock for all timers: they start and stop a few times for each photo.
std::mutex& timer_mutex() {
    static auto& mutex = *new std::mutex;
    return mutex;
}

}  // namespace

void init_timing() { timer_mutex(); }

TimerNode::TimerNode(const char* category, const char* name) : category_(category), name_(name), start_(Clock::now()) {}

TimerNode& TimerNode::add(const char* category, const char* name) {
    std::lock_guard lock(timer_mutex());
    return *children_.emplace_back(std::make_unique<TimerNode>(category, name));
}

void TimerNode::stop() {
    std::lock_guard lock(timer_mutex());
    stop_locked(Clock::now());
}

void TimerNode::stop_locked(Clock::time_point now) {
    if (end_ != Clock::time_point{}) return;
    if (!children_.empty()) children_.back()->stop_locked(now);
    end_ = now;
}

bool TimerNode::is_running() const {
    std::lock_guard lock(timer_mutex());
    return end_ == Clock::time_point{};
}

double TimerNode::duration_ms() const {
    std::lock_guard lock(timer_mutex());
    return duration_ms_locked();
}

double TimerNode::duration_ms_locked() const {
    const auto end = end_ == Clock::time_point{} ? Clock::now() : end_;
    return std::chrono::duration<double, std::milli>(end - start_).count();
}

void TimerNode::report_locked(const char* suite, int depth, std::string& text) const {
    if (!text.empty()) text += '\n';
    const std::string indent(static_cast<std::size_t>(depth) * 2, ' ');
    text += fmt::format("TimerSuite [{}] {}({}) : {:7.1f} ms", suite, indent + name_, category_, duration_ms_locked());
    for (const auto& child : children_) child->report_locked(suite, depth + 1, text);
}

TimerNode& TimerSuite::add(const char* category, const char* name) {
    std::lock_guard lock(timer_mutex());
    return *nodes_.emplace_back(std::make_unique<TimerNode>(category, name));
}

std::string TimerSuite::report() const {
    std::lock_guard lock(timer_mutex());
    std::string text;
    for (const auto& node : nodes_) node->report_locked(name_, 0, text);
    return text;
}

TimerSuite::~TimerSuite() {
    if (!report_ || nodes_.empty()) return;
    nodes_.back()->stop();
    log::general().info("{}", report());
}

}  // namespace vantrel
