#pragma once

#include <memory>
#include <string>

namespace vantrel {

namespace jrs::detail {
class ResourceRecords;
}

/// The list of all resources with their memory use, for diagnosis. Any thread.
class ResourceTracker {
public:
    ResourceTracker();
    ~ResourceTracker();
    ResourceTracker(const ResourceTracker&) = delete;
    ResourceTracker& operator=(const ResourceTracker&) = delete;

    /// From now on every new resource of the process is entered here, until this tracker is destroyed.
    void install();

    /// These log on the default logger.
    void dump_alive() const;
    void dump_dead() const;
    void dump_grouped() const;

    /// Living resources by name with their count and memory, and the sum.
    std::string grouped_summary() const;

private:
    std::shared_ptr<jrs::detail::ResourceRecords> records_;
};

}  // namespace vantrel
