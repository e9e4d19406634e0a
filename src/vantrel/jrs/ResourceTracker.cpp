#include "vantrel/jrs/ResourceTracker.h"

#include <spdlog/spdlog.h>

#include <map>

#include "vantrel/common/InstanceTracker.h"
#include "vantrel/common/log_text.h"
#include "vantrel/jrs/detail/ResourceRecords.h"

namespace vantrel {
namespace {

std::string readable_size(std::size_t bytes) {
    if (bytes < 1024) return fmt::format("{} B", bytes);
    if (bytes < 1024 * 1024) return fmt::format("{:.1f} KB", static_cast<double>(bytes) / 1024);
    return fmt::format("{:.1f} MB", static_cast<double>(bytes) / (1024 * 1024));
}

std::string usage_text(const MemoryUsage& memory) {
    return fmt::format("[{} RAM | {} VRAM]", readable_size(memory.host_bytes), readable_size(memory.device_bytes));
}

}  // namespace

ResourceTracker::ResourceTracker() : records_(std::make_shared<jrs::detail::ResourceRecords>()) {}

ResourceTracker::~ResourceTracker() { jrs::detail::ResourceRecords::uninstall(*records_); }

void ResourceTracker::install() { jrs::detail::ResourceRecords::install(records_); }

void ResourceTracker::dump_alive() const {
    std::string listing;
    for (const auto& resource : records_->living()) {
        listing += fmt::format("\n{} \"{}\" \"{}\" ({}) {} {:.1f} s", resource.address, resource.name, resource.info,
                               resource.type_name, usage_text(resource.memory), resource.age_s);
    }
    spdlog::info("{} resources:", "alive");
    log::lines(*spdlog::default_logger_raw(), spdlog::level::info, listing);
}

void ResourceTracker::dump_dead() const {
    spdlog::info("dead resources:");
    for (const auto& [name, count] : records_->dead()) spdlog::info("{:>80}: {}", name, count);
}

void ResourceTracker::dump_grouped() const {
    log::lines(*spdlog::default_logger_raw(), spdlog::level::info, "Grouped by name:\n" + grouped_summary());
}

std::string ResourceTracker::grouped_summary() const {
    struct Group {
        int count = 0;
        MemoryUsage memory;
    };
    std::map<std::string, Group> groups;
    MemoryUsage total;
    for (const auto& resource : records_->living()) {
        Group& group = groups[resource.name];
        group.count++;
        group.memory += resource.memory;
        total += resource.memory;
    }
    std::string text;
    for (const auto& [name, group] : groups) {
        text += fmt::format("{:>80}: {:>6} {}\n", name, group.count, usage_text(group.memory));
    }
    for (const auto& [type_name, count] : live_instances()) {
        text += fmt::format("{:>80}: {:>6}\n", type_name, count);
    }
    return text + usage_text(total);
}

}  // namespace vantrel
