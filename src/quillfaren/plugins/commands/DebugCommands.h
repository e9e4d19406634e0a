#pragma once

#include "quillfaren/Plugin.h"
#include "quillfaren/plugins/commands/DebugOverlay.h"

namespace quillfaren::plugins::commands {

/// Keys and commands with which developers look into the running program.
class DebugCommands final : public Plugin {
public:
    explicit DebugCommands(Application& owner);

    void e_setting_changed(const Setting& setting) override;
    void e_job_status_changed(const std::shared_ptr<vantrel::jrs::Job>& job) override;
    void e_main_thread_jobs_processed() override;

    DebugOverlay overlay;

private:
    void add_debug_bit_keys();
    void add_keys_with_commands();
    void redraw_for_job_event() const;
};

}  // namespace quillfaren::plugins::commands
