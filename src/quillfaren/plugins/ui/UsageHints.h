#pragma once

#include <memory>
#include <vector>

#include "quillfaren/Plugin.h"
#include "quillfaren/plugins/ui/UsageHint.h"

namespace quillfaren::plugins::ui {

/// Keeps the usage hints. It is created before all plugins that have some: they find it with Application::find_plugin.
class UsageHints final : public Plugin {
public:
    explicit UsageHints(Application& owner) : Plugin(owner, "UsageHints") {}

    void add_hint(std::unique_ptr<UsageHint> hint) { hints_.push_back(std::move(hint)); }
    /// In the order in which they were added.
    const std::vector<std::unique_ptr<UsageHint>>& hints() const { return hints_; }

private:
    std::vector<std::unique_ptr<UsageHint>> hints_;
};

}  // namespace quillfaren::plugins::ui
