#include "vantrel/jrs/detail/ResourceRecords.h"

#include <algorithm>
#include <atomic>

#include "vantrel/common/type_name.h"
#include "vantrel/jrs/detail/ControlBlock.h"

namespace vantrel::jrs::detail {
namespace {

/// Lives until the process ends: resources in static storage may outlast everything else.
struct Installed {
    std::atomic<bool> any = false;
    std::mutex mutex;
    std::shared_ptr<ResourceRecords> records;
};

Installed& installed() {
    static auto& installed = *new Installed;
    return installed;
}

}  // namespace

void ResourceRecords::install(std::shared_ptr<ResourceRecords> records) {
    std::lock_guard lock(installed().mutex);
    installed().records = std::move(records);
    installed().any = true;
}

void ResourceRecords::uninstall(const ResourceRecords& records) {
    std::lock_guard lock(installed().mutex);
    if (installed().records.get() != &records) return;
    installed().records.reset();
    installed().any = false;
}

std::shared_ptr<ResourceRecords> ResourceRecords::enter(const ControlBlock& block) {
    if (!installed().any.load(std::memory_order_relaxed)) return nullptr;
    std::shared_ptr<ResourceRecords> records;
    {
        std::lock_guard lock(installed().mutex);
        records = installed().records;
    }
    if (records) {
        std::lock_guard lock(records->mutex_);
        records->living_.emplace(&block, Entry{records->next_number_++, std::chrono::steady_clock::now()});
    }
    return records;
}

void ResourceRecords::remove(const ControlBlock& block) {
    std::lock_guard lock(mutex_);
    living_.erase(&block);
    dead_[block.identity().name]++;
}

std::vector<ResourceRecords::Living> ResourceRecords::living() const {
    std::vector<std::pair<std::uint64_t, Living>> found;
    {
        const auto now = std::chrono::steady_clock::now();
        // A block cannot be freed before it is removed, so all of them are safe to look at under the lock.
        std::lock_guard lock(mutex_);
        for (const auto& [block, entry] : living_) {
            const ResourceIdentity& identity = block->identity();
            found.emplace_back(entry.number,
                               Living{.name = identity.name,
                                      .info = identity.info,
                                      .type_name = pretty_type_name(*identity.value_type->type),
                                      .address = block->value_address(),
                                      .memory = block->memory_usage(),
                                      .age_s = std::chrono::duration<double>(now - entry.created).count()});
        }
    }
    std::ranges::sort(found, {}, [](const auto& numbered) { return numbered.first; });
    std::vector<Living> living;
    for (auto& [number, resource] : found) living.push_back(std::move(resource));
    return living;
}

std::map<std::string, std::uint64_t> ResourceRecords::dead() const {
    std::lock_guard lock(mutex_);
    return dead_;
}

}  // namespace vantrel::jrs::detail
